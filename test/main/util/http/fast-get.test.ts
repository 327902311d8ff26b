/*
 * Checks the low-level get function with servers that write their bytes by hand, which allows
 * broken, split and unusual answers that an ordinary HTTP server wouldn't send. A small reader
 * turns each outcome into one string of status, body and a mark for incomplete bodies, so the
 * cases fit in a table. The last test covers TLS with a certificate made on the spot and runs the
 * downloads in child processes, because trust in that certificate is set when a process starts.
 */
import assert from 'node:assert/strict'
import { execFile, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { createServer as createSecureServer } from 'node:https'
import { createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { get } from '#app/main/util/http/fast-get.js'

/** A server that answers the n-th request of each connection by hand. */
async function rawServer(
  t: TestContext,
  answer: (socket: Socket, count: number) => unknown,
): Promise<string> {
  // Closing a server doesn't end its open connections, so they are remembered here and destroyed
  // after the test.
  const sockets = new Set<Socket>()
  const server: Server = createServer(socket => {
    sockets.add(socket)
    let count = 0
    // Without a listener, a connection reset by the client would end the test process with an
    // uncaught error.
    socket.on('error', () => undefined)
    // Each piece of data counts as one request. That holds as long as requests are short and a
    // connection carries one at a time.
    socket.on('data', () => {
      count += 1
      answer(socket, count)
    })
  })
  t.after(() => {
    for (const socket of sockets) socket.destroy()
    server.close()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  assert.ok(address && typeof address === 'object')
  return `http://127.0.0.1:${address.port}/`
}

async function read(url: string, pause?: () => Promise<unknown>): Promise<string> {
  let text = ''
  const whole = await get(url, {
    headers: {},
    onStart: () => undefined,
    open: ({ status }) => {
      text = `${status} `
      // The returned function receives the pieces of the body. If it returns a promise, get has to
      // wait for it, or text would be missing when get finishes.
      return piece => {
        const add = () => {
          text += piece
        }
        return pause ? pause().then(add) : add()
      }
    },
  })
  // get resolves to a false value if the connection ended before the body was complete, which the
  // ellipsis makes visible.
  return whole ? text : `${text} …`
}

test('answers are understood in every form that servers send, in one piece or byte by byte', async t => {
  // The chunk size A is hexadecimal: the ten characters of ", world !!". What follows the
  // semicolon and the trailer after the last chunk are skipped, as is the 103 answer that comes
  // before the real one. Without a length, a body ends with the connection. With a length of 9, a
  // close after 5 bytes leaves it incomplete.
  const cases: [answer: string, expected: string | RegExp, closes?: boolean][] = [
    ['HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello', '200 hello'],
    ['HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n', '200 '],
    ['HTTP/1.1 204 No Content\r\n\r\n', '204 '],
    ['HTTP/1.1 103 Early\r\nLink: x\r\n\r\nHTTP/1.1 200 OK\r\ncontent-length: 2\r\n\r\nhi', '200 hi'],
    [
      'HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\nA;x=y\r\n, world !!\r\n0\r\nTrailer: 1\r\n\r\n',
      '200 hello, world !!',
    ],
    ['HTTP/1.0 200 OK\r\n\r\nuntil the end', '200 until the end', true],
    ['HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhello', '200 hello …', true],
    ['HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhel', '200 hel …', true],
    ['HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nhello\r\n', /valid chunks/],
    ['HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n', /valid length/],
    ['SSH-2.0 something else\r\n\r\n', /not HTTP/],
    ['', /without an answer/, true],
  ]
  for (const [answer, expected, closes] of cases) {
    // The first step sends the answer in one write, the second byte by byte, so that line ends,
    // chunk sizes and headers are split at any place. The empty answer has a step of 0, which is
    // harmless because its loop doesn't run.
    for (const step of [answer.length, 1]) {
      const url = await rawServer(t, async socket => {
        for (let at = 0; at < answer.length; at += step) {
          socket.write(answer.slice(at, at + step))
          await turn()
        }
        if (closes) socket.end()
      })
      // Both readers use the same server, the second one with a delay after each piece.
      for (const pause of [undefined, turn]) {
        if (typeof expected === 'string') assert.equal(await read(url, pause), expected, answer)
        else await assert.rejects(read(url, pause), expected, answer)
      }
    }
  }
})

test('a connection is used again, and replaced when the server has closed it meanwhile', async t => {
  let connections = 0
  const url = await rawServer(t, (socket, count) => {
    if (count === 1) connections += 1
    // The third request on a connection finds it closed.
    if (count === 3) socket.destroy()
    else socket.write('HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok')
  })
  // Requests 1 and 2 use the first connection. Request 3 finds it closed and moves to a second,
  // which also serves request 4. Request 5 needs a third, and the caller notices none of this.
  for (let request = 0; request < 5; request += 1) assert.equal(await read(url), '200 ok')
  assert.equal(connections, 3)
})

test('files come over secure connections, and only from servers with a trusted certificate', async t => {
  const folder = await mkdtemp(join(tmpdir(), 'pelto-tls-'))
  t.after(() => rm(folder, { recursive: true }))
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')]
  const made = spawnSync('openssl', [
    ...['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '2'],
    ...['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost', '-keyout', key, '-out', cert],
  ])
  // The status is null if the program can't be started, so that case is skipped as well.
  if (made.status !== 0) return t.skip('openssl makes the certificate and is not here')

  const body = Buffer.alloc(10_000_000, 'secure ')
  const server = createSecureServer(
    { key: await readFile(key), cert: await readFile(cert) },
    (_, response) => {
      response.setHeader('content-length', body.length)
      response.end(body)
    },
  )
  t.after(() => server.close().closeAllConnections())
  await once(server.listen(0, 'localhost'), 'listening')
  const address = server.address()
  assert.ok(address && typeof address === 'object')

  // Node reads NODE_EXTRA_CA_CERTS once at its start, so the same script runs in a new process
  // with and without it. It exits explicitly, because connections kept for later use could hold
  // the process open.
  const script = `
    import { downloadFile } from '#app/main/util/http/index.js'
    import { FileLine } from '#app/main/util/file-line.js'
    const url = 'https://localhost:${address.port}/'
    for (const name of ['one', 'two'])
      console.log((await downloadFile(url, ${JSON.stringify(folder)} + '/' + name, { retries: 0 })).bytes)
    const line = new FileLine(url)
    const file = { path: '/', size: ${body.length} }
    await line.fetch([file, file], (_, bytes) => console.log(bytes.length))
    process.exit()`
  const run = (env: NodeJS.ProcessEnv) =>
    promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script], {
      env: { ...process.env, ...env },
    })
  // Two downloads and two files over the shared line print one size each, which makes four equal
  // lines.
  assert.equal((await run({ NODE_EXTRA_CA_CERTS: cert })).stdout, '10000000\n'.repeat(4))
  assert.ok(body.equals(await readFile(join(folder, 'two'))))
  // The error of execFile includes what the child wrote to stderr, so the child's own message can
  // be matched here.
  await assert.rejects(run({}), /Something is blocking the secure connection/)
})
