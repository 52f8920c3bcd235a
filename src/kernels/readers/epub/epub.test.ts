import { describe, expect, it } from 'vitest'
import { createZipEntry, writeZip } from '@/ooxml'
import { epubFormat } from './format'
import type { BookRecord } from './package-document'

const container = '<container><rootfiles><rootfile full-path="OPS/book.opf"/></rootfiles></container>'
const manifest = (
  items: string,
) => `<manifest>${items}<item id="c1" href="text/One%20more.xhtml" media-type="application/xhtml+xml"/>
  <item id="c2" href="text/two.xhtml" media-type="application/xhtml+xml"/></manifest>`
const packageDocument = (items = '', rest = '') => `<?xml version="1.0"?><opf:package unique-identifier="id">
  <opf:metadata><dc:identifier id="other">1</dc:identifier><dc:identifier id="id">urn:isbn:7</dc:identifier>
  <dc:title>Salt &nbsp;& Pepper</dc:title><dc:creator>Ann</dc:creator><dc:creator>Bob</dc:creator>${rest}</opf:metadata>
  ${manifest(items)}<spine toc="ncx"><itemref idref="c1"/><itemref idref="gone"/><itemref idref="c2" linear="no"/></spine></opf:package>`

function open(files: Record<string, string | Uint8Array>) {
  const encoder = new TextEncoder()
  const all = {
    'META-INF/container.xml': container,
    'OPS/text/One more.xhtml': '<p>One',
    'OPS/text/two.xhtml': 'Two',
    ...files,
  }
  const entries = Object.entries(all).map(([name, content]) =>
    createZipEntry(name, typeof content === 'string' ? encoder.encode(content) : content),
  )
  const document = epubFormat({})
  return { book: document.open!(writeZip(entries)) as BookRecord, document }
}

describe('books', () => {
  it('lists what is there in reading order', () => {
    const { book } = open({ 'OPS/book.opf': packageDocument() })
    expect(book.spine.map(({ index, href, linear }) => [index, href, linear])).toEqual([
      [0, 'OPS/text/One more.xhtml', true],
      [1, 'OPS/text/two.xhtml', false],
    ])
    expect(book.metadata).toMatchObject({ identifier: 'urn:isbn:7', author: 'Ann, Bob' })
    expect(book.metadata.title).toMatch(/^Salt .*& Pepper$/)
    expect(book.toc).toEqual([{ id: 'toc-0', label: '', href: 'OPS/text/One more.xhtml', index: 0, children: [] }])
  })

  it.each([
    [
      'the navigation document',
      '<item id="n" href="nav.xhtml" properties="nav" media-type="application/xhtml+xml"/>',
      {
        'OPS/nav.xhtml': `<nav epub:type="toc"><ol><li><span>Part</span><ol><li><a href="text/two.xhtml#b">Two</a></li></ol></li></ol></nav>`,
      },
    ],
    [
      'the older list',
      '<item id="ncx" href="toc.ncx" media-type="application/x-dtbncx+xml"/>',
      {
        'OPS/toc.ncx': `<ncx:navMap><navPoint><navLabel><text>Part</text></navLabel><navPoint><navLabel><text>Two</text></navLabel>
          <content src="TEXT/two.xhtml#b"/></navPoint></navPoint></ncx:navMap>`,
      },
    ],
  ])('reads the contents from %s', (_name, items, files) => {
    const { toc } = open({ 'OPS/book.opf': packageDocument(items), ...files }).book
    const [part] = toc
    expect(part).toMatchObject({ label: 'Part' })
    expect(part!.children).toMatchObject([{ label: 'Two', href: 'OPS/text/two.xhtml', index: 1, fragment: 'b' }])
  })

  it('reads the chapters of a book whose end is missing, with the list of them', () => {
    const { book } = open({ 'OPS/img/cover.jpg': '' })
    expect(book.spine.map(({ href }) => href)).toEqual(['OPS/text/One more.xhtml', 'OPS/text/two.xhtml'])
    expect(book.coverHref).toBe('OPS/img/cover.jpg')
    expect(book.isIncomplete).toBe(true)
  })

  it('shows the page that a picture in the reading order comes with, and chapters with a stray byte', () => {
    const items = `<item id="gone" href="img/a.jpg" media-type="image/jpeg" fallback="b"/>
      <item id="b" href="img/b.gif" media-type="image/gif" fallback="c"/><item id="c" href="c.html" media-type="text/html"/>`
    const files = { 'OPS/img/a.jpg': '', 'OPS/c.html': '<p>Some words\0 and \u0001others' }
    const { book, document } = open({ 'OPS/book.opf': packageDocument(items), ...files })
    expect(book.spine[1]).toMatchObject({ href: 'OPS/c.html', mediaType: 'text/html' })
    expect(document.requests.resourceText!({ path: 'OPS/c.html' })).toMatchObject({
      text: expect.stringMatching(/^<p>Some words.*others$/s),
    })
  })

  it.each([
    ['some letters are wrong', (bytes: Uint8Array, at: number) => (bytes[at]! ^= 1), 0.9],
    ['a piece is lost', (bytes: Uint8Array, at: number) => bytes.fill(0, at, at + 300), 0.5],
  ])('shows what can be read of a chapter in which %s', (_damage, damage, share) => {
    const words = (index: number) => Math.sin(index).toString(36).slice(3)
    const chapter = Array.from({ length: 2000 }, (_, index) => `<p>${words(index)}</p>`).join('')
    const files = { 'b.opf': packageDocument().replace('text/two.xhtml', 'two.xhtml'), 'two.xhtml': chapter }
    const book = writeZip(
      Object.entries(files).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text))),
    )
    damage(book, Math.round(book.length * 0.6))
    const document = epubFormat({})
    document.open!(book)
    const { text, isDamaged } = document.requests.resourceText!({ path: 'two.xhtml' }) as Record<string, unknown>
    expect(isDamaged).toBe(true)
    const read = String(text).split('</p>')
    const right = read.filter((part, index) => part === `<p>${words(index)}`)
    expect(right.length).toBeGreaterThan(2000 * share)
    expect(read.length - right.length).toBeLessThan(40)
  })

  it('finds the cover by the older mark', () => {
    const items = '<item id="front" href="img/a.jpg" media-type="image/jpeg"/>'
    const { book } = open({ 'OPS/book.opf': packageDocument(items, '<meta name="cover" content="front"/>') })
    expect(book.coverHref).toBe('OPS/img/a.jpg')
  })

  it('reveals hidden fonts only when asked', () => {
    const encryption = `<EncryptedData><EncryptionMethod Algorithm="http://www.idpf.org/2008/embedding"/>
      <CipherData><CipherReference URI="OPS/f.otf"/></CipherData></EncryptedData>`
    const files = { 'OPS/book.opf': packageDocument(), 'META-INF/encryption.xml': encryption }
    const font = new Uint8Array(2000).fill(7)
    const { document } = open({ ...files, 'OPS/f.otf': font })
    const read = (deobfuscate: boolean) => {
      document.requests.resource!({ path: 'ops/F.otf', deobfuscate })
      return document.prepared!
    }
    expect(read(false)).toEqual(font)
    expect(read(true).slice(1040)).toEqual(font.slice(1040))
    expect(read(true).slice(0, 20)).not.toEqual(font.slice(0, 20))
  })

  it('refuses protected books and files without chapters', () => {
    const locked = '<EncryptedData><CipherReference URI="OPS/text/two.xhtml"/></EncryptedData>'
    const files = { 'OPS/book.opf': packageDocument() }
    expect(() => open({ ...files, 'META-INF/encryption.xml': locked })).toThrow(
      expect.objectContaining({ code: 'Encrypted' }),
    )
    expect(() => open({ 'OPS/book.opf': '<package/>' })).toThrow(expect.objectContaining({ code: 'InvalidPackage' }))
  })
})
