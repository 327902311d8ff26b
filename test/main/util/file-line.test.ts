/*
 * Tests the fetching of many small files over one kept connection, against a local server that
 * writes its HTTP answers as raw text. lineTo() starts the server and returns a FileLine for it,
 * while each test decides what is sent for which request on which connection. That makes broken,
 * split and missing answers possible, which an ordinary HTTP server would not produce.
 */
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
    // push() returns the new length, so connections are numbered from 1.
    const connection = sockets.push(socket)
    let request = 0
    // A socket error without a listener would be thrown and end the test process.
    socket.on('error', () => undefined)
    socket.on('data', data => {
      // Requests may be sent without waiting for answers, so one piece of data can hold several of
      // them.
      for (const _ of String(data).matchAll(/^GET /gm)) {
        request += 1
        if (!socket.destroyed) answer(socket, connection, request)
      }
    })
  })
  t.after(() => {
    // close() alone would leave connections open that the client keeps, and the process could not
    // end.
    for (const socket of sockets) socket.destroy()
    server.close()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  assert.ok(address && typeof address === 'object')
  return new FileLine(`http://127.0.0.1:${address.port}`)
}

test('a file arrives whole or not at all, in one piece or byte by byte', async t => {
  // Each file is expected to have 5 bytes. The second body begins with blank lines, so only the
  // first blank line may end the headers; its header also has small letters and no space. A wrong
  // length, a chunked body or another status is refused even when the body looks usable.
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
          // The pause lets each piece go out on its own, so that the client has to join them.
          await turn()
        }
        // A good answer leaves the connection open: the file must be complete by its length, not
        // by the end of the connection.
        if (typeof expected !== 'string') socket.end()
      })
      const files: string[] = []
      const fetched = line.fetch([{ path: '/', size: 5 }], (_, bytes) => files.push(String(bytes)))
      if (typeof expected === 'string') await fetched
      else await assert.rejects(fetched, expected, answer)
      // After a failure, not even the part that did arrive may have been handed over.
      assert.deepEqual(files, typeof expected === 'string' ? [expected] : [])
    }
  }
})

test('files asked for together all arrive, though the server wants new connections or loses requests', async t => {
  const connections: number[] = []
  const line = await lineTo(t, (socket, connection, request) => {
    // Index 0 stays empty, so three connections give this list a length of 4.
    connections[connection] = request
    // Connection 2 answers one request and forgets the others, as some proxies do.
    if (connection === 2 && request > 1) socket.destroy()
    else {
      // Connection 1 serves /0 to /2, announces its end with the third answer and ignores what
      // follows. Connection 2 serves /3 and breaks off, so connection 3 gets /4 to /7. Each body
      // is the number of its connection, which makes this visible in the answers.
      const last = connection === 1 && request === 3 ? 'Connection: close\r\n' : ''
      if (connection !== 1 || request <= 3) {
        socket.write(`HTTP/1.1 200 OK\r\ncontent-length: 1\r\n${last}\r\n${connection}`)
      }
    }
  })
  const files = Array.from({ length: 8 }, (_, index) => ({ path: `/${index}`, size: 1 }))
  const answers: string[] = []
  await line.fetch(files, ({ path }, bytes) => answers.push(`${path} ${bytes}`))
  assert.deepEqual(answers, ['/0 1', '/1 1', '/2 1', '/3 2', '/4 3', '/5 3', '/6 3', '/7 3'])
  // Eight more files must not open a fourth connection, which would make the length 5.
  await line.fetch(files, () => undefined)
  assert.equal(connections.length, 4, 'the connection is kept')
})
