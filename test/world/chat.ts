/**
 * Takes the place of a chat service: offers models, and sends every kind of reply that real services send.
 */
import { createServer } from 'node:http'

export interface StandInChat {
  endpoint: string
  /** The questions it got, oldest first. */
  asked: { model: string; key: string; text: string }[]
  /**
   * Statuses or texts of the next replies. An empty text means that the model only thinks. After that,
   * `answer` is used.
   */
  next: (number | string)[]
  answer: string
  /** The valid keys. While there are none, any key is valid. */
  keys: Set<string>
  close(): void
}

export async function playChat(): Promise<StandInChat> {
  const chat: StandInChat = {
    endpoint: '',
    asked: [],
    next: [],
    answer: 'Put the mod into the mods folder.',
    keys: new Set(),
    close: () => server.close(),
  }
  const model = (id: string, price: string, context = 8000, output = 'text') => ({
    id,
    name: id,
    description: `About ${id}`,
    context_length: context,
    architecture: { output_modalities: [output] },
    pricing: { prompt: price, completion: price },
  })
  const models = [
    model('any/coder:free', '0', 900_000),
    model('any/paid', '0.000001'),
    model('any/varies', '-1'),
    model('any/decides:free', '0', 8000, 'decisions'),
    model('any/small:free', '0', 8000),
    model('any/large:free', '0', 64_000),
  ]
  const server = createServer(async (request, response) => {
    const pieces: Buffer[] = []
    for await (const piece of request) pieces.push(piece)
    const key = request.headers.authorization?.replace('Bearer ', '') ?? ''
    const reply = (status: number, body: object) => response.writeHead(status).end(JSON.stringify(body))
    if (request.url?.endsWith('/models')) {
      reply(200, { data: models })
      return
    }
    const body = JSON.parse(String(Buffer.concat(pieces)))
    chat.asked.push({ model: body.model, key, text: JSON.stringify(body.messages) })
    const next = chat.next.shift() ?? chat.answer
    if (chat.keys.size > 0 && !chat.keys.has(key))
      reply(401, { error: { message: `User ${key} not found.` } })
    else if (typeof next === 'number')
      reply(next, { error: { message: `Provider returned error for ${key}` } })
    else {
      reply(200, {
        model: body.model,
        choices: [{ message: { role: 'assistant', content: next || null } }],
        usage: { prompt_tokens: 10, total_tokens: 15, details: {} },
      })
    }
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const address = server.address()
  chat.endpoint = `http://127.0.0.1:${typeof address === 'object' && address?.port}/v1`
  return chat
}
