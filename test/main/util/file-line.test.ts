import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { FileLine } from '#app/main/util/file-line.js'

/** Answers every request by hand; the counters are those of the connection and of the request on it. */
async function lineTo(
  t: TestContext,
  answer: (socket: Socket, connection: number, request: number) => unknown,
): Promise<FileLine> {
  const sockets: Socket[] = []
  const server = createServer(socket => {
    const connection = sockets.push(socket)
    let request = 0
    socket.on('error', () => undefined)
    socket.on('data', () => {
      request += 1
      answer(socket, connection, request)
    })
  })
  t.after(() => {
    for (const socket of sockets) socket.destroy()
    server.close()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  assert.ok(address && typeof address === 'object')
  return new FileLine(`http://127.0.0.1:${address.port}`)
}

test('a file arrives whole or not at all, in one piece or byte by byte', async t => {
  const cases: [answer: string, expected: string | RegExp][] = [
    ['HTTP/1.1 200 OK\r\nContent-Length: 5\r\nServer: x\r\n\r\nhello', 'hello'],
    ['HTTP/1.1 200 OK\r\ncontent-length:5\r\n\r\n\r\n\r\n!', '\r\n\r\n!'],
    ['HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nhell', /not the expected one/],
    ['HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n0\r\n\r\n', /not the expected one/],
    ['HTTP/1.1 404 Not Found\r\nContent-Length: 5\r\n\r\nsorry', /not the expected one/],
    ['HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhell', /connection was closed/],
    [`HTTP/1.1 200 OK\r\nX: ${'x'.repeat(20_000)}`, /too long/],
    ['', /connection was closed/],
  ]
  for (const [answer, expected] of cases) {
    for (const step of [answer.length || 1, 1]) {
      // Thousands of single bytes would show nothing new.
      if (step === 1 && answer.length > 1000) continue
      const line = await lineTo(t, async socket => {
        for (let at = 0; at < answer.length; at += step) {
          socket.write(answer.slice(at, at + step))
          await turn()
        }
        if (typeof expected !== 'string') socket.end()
      })
      if (typeof expected === 'string') assert.equal(String(await line.get('/', 5)), expected)
      else await assert.rejects(line.get('/', 5), expected, answer)
    }
  }
})

test('one connection serves many files, and a new one follows when the server or an error ends it', async t => {
  let connections = 0
  const line = await lineTo(t, (socket, connection, request) => {
    connections = connection
    if (connection === 2 && request === 2) socket.destroy()
    else {
      const last = connection === 1 && request === 3
      socket.write(
        `HTTP/1.1 200 OK\r\ncontent-length: 1\r\n${last ? 'Connection: close\r\n' : ''}\r\n${connection}`,
      )
    }
  })
  const answers: string[] = []
  for (let index = 0; index < 6; index += 1) {
    answers.push(await line.get('/', 1).then(String, () => 'failed'))
  }
  assert.deepEqual(answers, ['1', '1', '1', '2', 'failed', '3'])
  assert.equal(connections, 3)
})
