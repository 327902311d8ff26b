/*
 * Asks the `app:` scheme for files without opening a window. A small tree is written to a
 * temporary folder, `install` learns which folder belongs to which host, and `answer` gets
 * addresses as a page would send them. One table lists what is served, another what is refused and
 * with which status. The secret lies next to the page's folder, so that a path that gets out would
 * really find something.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { after, test } from 'node:test'
import { answer, CSP, install, resolveSafe } from '#app/main/page/scheme.js'
import { application } from '#app/platform/index.js'
import { remove } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-scheme-'))
after(() => remove(folder))

/**
 * `page-secret` begins like `page`, so comparing only the beginnings of paths would take it for a
 * part of the page.
 */
const files = {
  'page/index.html': '<p>page</p>',
  'page/js/main.js': 'one()',
  'page/LOUD.HTML': '<p>loud</p>',
  'page/old.htm': '<p>old</p>',
  'page/notes': 'text',
  'page/help/index.html': '<p>help</p>',
  'page-secret/key.txt': 'secret',
  'cache/icon.png': 'png',
}
for (const [name, text] of Object.entries(files)) {
  mkdirSync(dirname(join(folder, name)), { recursive: true })
  writeFileSync(join(folder, name), text)
}
/**
 * Creating links may need special rights on Windows. Without the link, its address is simply
 * missing there, hence 404 in place of 403 below.
 */
const LINKS = process.platform !== 'win32'
if (LINKS) symlinkSync(join(folder, 'page-secret'), join(folder, 'cache', 'link'))
install({
  renderer: join(folder, 'page'),
  assets: join(folder, 'assets'),
  cache: join(folder, 'cache'),
  branding: join(folder, 'branding'),
})
const get = (url: string, method = 'GET') => answer({ method, url })

/**
 * A folder is answered with its `index.html`, with or without a slash at the end. The query plays
 * no part in finding the file, and a name without an extension gets the general binary type.
 */
const served: [string, string, string][] = [
  ['app://launcher', '<p>page</p>', 'text/html; charset=utf-8'],
  ['app://launcher/', '<p>page</p>', 'text/html; charset=utf-8'],
  ['app://launcher/js/main.js?v=2', 'one()', 'text/javascript; charset=utf-8'],
  ['app://launcher/help', '<p>help</p>', 'text/html; charset=utf-8'],
  ['app://launcher/help/', '<p>help</p>', 'text/html; charset=utf-8'],
  ['app://launcher/notes', 'text', 'application/octet-stream'],
  ['app://cache/icon.png', 'png', 'image/png'],
]

for (const [url, body, type] of served) {
  test(`the page gets ${url}`, async () => {
    const response = await get(url)
    assert.equal(response.status, 200)
    assert.equal(Buffer.from(response.body).toString(), body)
    assert.equal(response.headers['content-type'], type)
    assert.equal(response.headers['access-control-allow-origin'], '*')
  })
}

/**
 * Parsing an address already resolves `%2e%2e` like `..`, so that path stays inside the page's
 * folder and is merely missing: 404. An encoded slash survives the parsing, so `..%2f` leaves the
 * folder only once it is decoded: 403. `constructor` is inherited by every plain object and must
 * not count as a host.
 */
const refusals: [string, number][] = [
  ['app://launcher/missing.png', 404],
  ['app://launcher/js', 404],
  ['app://launcher/notes/more', 404],
  ['app://launcher/%2e%2e/page-secret/key.txt', 404],
  ['app://launcher/..%2fpage-secret%2fkey.txt', 403],
  ['app://launcher/js/..%2f..%2f..%2fetc%2fpasswd', 403],
  ['app://launcher/a%00.png', 403],
  ['app://launcher/%zz', 403],
  ['app://cache/link/key.txt', LINKS ? 403 : 404],
  ['app://elsewhere/index.html', 404],
  ['app://constructor/index.html', 404],
  ['no address', 400],
]

for (const [url, status] of refusals) {
  test(`the page is refused ${url} with ${status}`, async () => {
    const response = await get(url)
    assert.equal(response.status, status)
    // The body of a refusal mustn't give away the contents either.
    assert.equal(Buffer.from(response.body).includes('secret'), false)
  })
}

test('a decoded path is never absolute', () => {
  const page = resolve('/srv/page')
  // After decoding, both paths begin with a slash after the first one. Node's `resolve` would take
  // such a part as absolute and drop the folder.
  assert.equal(resolveSafe(page, '//etc/passwd'), join(page, 'etc', 'passwd'))
  assert.equal(resolveSafe(page, '/%2Fetc/passwd'), join(page, 'etc', 'passwd'))
  // What counts is where the path ends. This one leaves the folder and returns to it, so it is
  // allowed.
  assert.equal(resolveSafe(page, '..%2Fpage'), page)
  assert.equal(resolveSafe(undefined, '/'), undefined)
})

test('files can only be read, also on hosts that do not exist', async () => {
  // With GET, this host gives 404. The 405 shows that the method is checked first.
  const { status, headers } = await get('app://elsewhere/', 'POST')
  assert.deepEqual([status, headers.allow], [405, 'GET, HEAD'])
})

test('every page document has the security policy, even if its name is in capitals', async () => {
  const policy = async (url: string) => (await get(url)).headers['content-security-policy']
  assert.equal(await policy('app://launcher/'), CSP)
  assert.equal(await policy('app://launcher/LOUD.HTML'), CSP)
  assert.equal(await policy('app://launcher/old.htm'), undefined)
})

test('the policy in the document has the same sources as the one in the header', () => {
  const document = readFileSync(join(application.applicationFolder(), 'src/renderer/index.html'), 'utf8')
  const copy = /http-equiv="content-security-policy"\s+content="([^"]+)"/.exec(document)?.[1]
  // The document repeats just the first seven directives, so their order in `CSP` matters: one
  // inserted among them has to be added to the document too. If the tag isn't found, `copy` is
  // undefined and the test fails.
  assert.equal(copy, CSP.split('; ').slice(0, 7).join('; '))
})
