/*
 * Tests the OFD reader through the kernel's requests, from zipped markup to the SVG, text and
 * diagnostics that come back. Small builders write the markup, and a shared set of parts supplies
 * the document around it, so that most tests state only a page. The rest cover packages that lost
 * their index, signatures that a change would break, and digests.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { createZipEntry, writeZip } from '@/ooxml'
import { createKernel } from '../index'
import type { PageRecord } from './document'
import { digest } from './digests'

const root = (name: string, content: string) =>
  `<ofd:${name} xmlns:ofd="http://www.ofdspec.org/2016">${content}</ofd:${name}>`
/**
 * A whole page with a single layer; the attributes go on the layer, which lets a test hand
 * defaults such as a DrawParam down to its objects.
 */
const layer = (content: string, attributes = '') =>
  root('Page', `<ofd:Content><ofd:Layer ID="9" ${attributes}>${content}</ofd:Layer></ofd:Content>`)

/**
 * The page measures 100 by 50 millimetres. The IDs matter: tests refer to template 5, colour space
 * 7, draw parameters 8 and font 3. Page.xml and Template.xml are named here but supplied by the
 * tests that need them.
 */
const parts = {
  'OFD.xml': root('OFD', '<ofd:DocBody><ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocBody>'),
  'Doc_0/Document.xml': root(
    'Document',
    `<ofd:CommonData><ofd:PageArea><ofd:PhysicalBox>0 0 100 50</ofd:PhysicalBox></ofd:PageArea>
      <ofd:PublicRes>Res.xml</ofd:PublicRes><ofd:TemplatePage ID="5" BaseLoc="Template.xml"/></ofd:CommonData>
      <ofd:Pages><ofd:Page ID="1" BaseLoc="Page.xml"/></ofd:Pages>`,
  ),
  'Doc_0/Res.xml': root(
    'Res',
    `<ofd:ColorSpaces><ofd:ColorSpace ID="7" Type="CMYK"/></ofd:ColorSpaces>
      <ofd:DrawParams><ofd:DrawParam ID="8" LineWidth="2"/></ofd:DrawParams>
      <ofd:Fonts><ofd:Font ID="3" FontName="宋体"/></ofd:Fonts>`,
  ),
}

/**
 * Files given by a test replace shared parts of the same name. Those listed as lost are taken out
 * afterwards, so they are absent even if the test supplied them.
 */
function open(files: Record<string, string>, lost: readonly string[] = []) {
  const entries = Object.entries({ ...parts, ...files })
    .filter(([name]) => !lost.includes(name))
    .map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text)))
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'configure', format: 'ofd' })
  kernel.open(writeZip(entries))
  return kernel
}

interface Rendered {
  readonly pages: readonly PageRecord[]
  readonly diagnostics: readonly { readonly code: string }[]
}

/**
 * Gives the first page only, along with the codes of all diagnostics from the run.
 */
function render(page: string, files: Record<string, string> = {}): PageRecord & { notes: string[] } {
  const kernel = open({ 'Doc_0/Page.xml': page, ...files })
  kernel.request({ op: 'renderBegin' })
  const { pages, diagnostics } = kernel.request<Rendered>({ op: 'render' })
  return { ...pages[0]!, notes: diagnostics.map(({ code }) => code) }
}

/**
 * The box starts at 5 5 and is 10 wide and high, while the path data counts from the box's own
 * corner. The default line therefore just reaches the right edge without being cut.
 */
const path = (attributes: string, data = 'M 0 0 L 10 0', inner = '') =>
  `<ofd:PathObject ID="1" Boundary="5 5 10 10" ${attributes}>${inner}<ofd:AbbreviatedData>${data}</ofd:AbbreviatedData></ofd:PathObject>`

// Three characters need two steps: with DeltaX "5 2.5" they stand at 0, 5 and 7.5.
it('draws letters that the device lacks with the font that a host lends', () => {
  const text =
    '<ofd:TextObject ID="1" Boundary="5 5 50 10" Font="3" Size="5"><ofd:TextCode X="0" Y="5" DeltaX="5 2.5">中A文</ofd:TextCode></ofd:TextObject>'
  const kernel = open({ 'Doc_0/Page.xml': layer(text) })
  kernel.request({ op: 'renderBegin' })
  const fonts = dirname(createRequire(import.meta.url).resolve('@embedpdf/fonts-sc'))
  // The upload itself doesn't say what its bytes are for, so this request has to come right before
  // it.
  kernel.request({ op: 'prepareAsset', key: '*' })
  kernel.upload(
    'vornhall_formats_upload',
    new Uint8Array(readFileSync(join(fonts, '../fonts/NotoSansHans-Regular.otf'))),
  )
  const [page] = kernel.request<Rendered>({ op: 'render' }).pages
  // The Latin letter stays text, while a Chinese one after it becomes an outline. The page's text
  // must still hold all three, although the SVG no longer contains the Chinese characters.
  expect(page!.svg).toMatch(/>A<\/text>.*<path d="M0 /)
  expect([page!.text?.trim(), /[中文]/.test(page!.svg ?? '')]).toEqual(['中A文', false])
})

describe('pages', () => {
  it.each([
    ['a line with what its layer says', layer(path(''), 'DrawParam="8"'), 'stroke-width="2"'],
    ['no line thinner than a pixel', layer(path('LineWidth="0.01"')), 'stroke-width="0.2646" data-w="0.01"'],
    [
      'curves and arcs',
      layer(path('', 'S 1 1 B 1 2 3 4 5 6 Q 1 1 2 2 A 3 3 0 1 0 9 9 C')),
      'M1 1C1 2 3 4 5 6Q1 1 2 2A3 3 0 1 0 9 9Z',
    ],
    [
      'inks as colours of the screen',
      layer(path('Fill="true" Stroke="false"', undefined, '<ofd:FillColor ColorSpace="7" Value="0 255 255 0"/>')),
      'fill="#ff0000"',
    ],
    ['what reaches over its box, cut', layer(path('', 'M 0 0 L 40 0')), '<clipPath'],
    [
      'characters where the document puts them',
      layer(
        '<ofd:TextObject Boundary="10 10 50 5" Font="3" Size="4"><ofd:TextCode X="1" Y="4" DeltaX="g 2 4">中文1</ofd:TextCode></ofd:TextObject>',
      ),
      '<text x="1 5 9" y="4">中文1</text>',
    ],
  ])('have %s', (_name, page, expected) => {
    // Some expected values are worked out: 0.2646 is 25.4 / 96, a pixel in millimetres, with the
    // real width kept in data-w. In DeltaX, "g 2 4" means two steps of 4, so characters starting
    // at 1 stand at 1, 5 and 9.
    expect(render(page).svg).toContain(expected)
  })

  it('lie over their template, and read from the top', () => {
    const text = (words: string, y: number) =>
      `<ofd:TextObject Boundary="10 ${y} 50 5" Font="3" Size="4"><ofd:TextCode X="0" Y="4">${words}</ofd:TextCode></ofd:TextObject>`
    // The objects are written with the lower one first and the template's text lies between them
    // at 20, so reading order can't simply follow the order of drawing.
    const page = layer(text('below', 30) + text('above', 10)).replace(
      '<ofd:Content>',
      '<ofd:Template TemplateID="5"/><ofd:Content>',
    )
    const { svg, text: read, width } = render(page, { 'Doc_0/Template.xml': layer(text('form', 20)) })
    expect(read).toBe('above\nform\nbelow')
    // What is drawn later covers what came before, so the template has to come first in the SVG.
    expect(svg!.indexOf('form')).toBeLessThan(svg!.indexOf('below'))
    // 100 millimetres at 96 pixels per inch: 100 / 25.4 * 96 is about 377.95.
    expect(width).toBeCloseTo(377.95, 1)
  })

  it('lose only what is damaged', () => {
    // No resource has the ID 404. The picture is reported, and the path after it must still be
    // drawn.
    const { svg, notes } = render(layer(`<ofd:ImageObject Boundary="0 0 9 9" ResourceID="404"/>${path('')}`))
    expect(notes).toContain('missing-picture')
    expect(svg).toContain('M0 0L10 0')
    // The parser refuses a document type, which costs the whole page rather than just an object.
    expect(render('<!DOCTYPE x [<!ENTITY a "b">]><Page/>').notes).toContain('missing-page')
  })
})

describe('packages', () => {
  it.each([['OFD.xml'], ['OFD.xml', 'Doc_0/Document.xml']])(
    'show their pages without a lost end: %s, %s',
    (...lost) => {
      // Sorted as plain text, 10 would come before 2, so these numbers show whether pages are
      // ordered by value. Entries are also stored in reverse, and each path starts at its page's
      // number, which makes the page recognisable in the output.
      const pageNames = [0, 2, 10].map((number) => `Pages/Page_${number}/Content.xml`)
      const list = pageNames.map((name) => `<ofd:Page BaseLoc="${name}"/>`).join('')
      const kernel = open(
        {
          'Doc_0/Document.xml': root('Document', `<ofd:Pages>${list}</ofd:Pages>`),
          ...Object.fromEntries(
            pageNames
              .toReversed()
              .map((name) => [`Doc_0/${name}`, layer(path('', `M ${name.replace(/\D/g, '')} 0 L 9 9`))]),
          ),
        },
        lost,
      )
      kernel.request({ op: 'renderBegin' })
      const { pages, diagnostics } = kernel.request<Rendered>({ op: 'render' })
      // With only OFD.xml lost, the order comes from the document's own list; with both lost, it
      // comes from the rebuilt one. Either way it must be the same.
      expect(pages.map(({ svg }) => /M\d+ 0/.exec(svg!)?.[0])).toEqual(['M0 0', 'M2 0', 'M10 0'])
      expect(diagnostics.map(({ code }) => code)).toContain('incomplete-file')
    },
  )

  const signed = {
    'Doc_0/Page.xml': layer(path('')),
    'OFD.xml': parts['OFD.xml'].replace('</ofd:DocBody>', '<ofd:Signatures>S.xml</ofd:Signatures></ofd:DocBody>'),
    'S.xml': root('Signatures', '<ofd:Signature ID="1" BaseLoc="Sign/S1.xml"/>'),
  }
  // The digest is taken over the exact bytes of the page as stored, so replacing the page makes it
  // wrong.
  const reference = `<ofd:Reference FileRef="/Doc_0/Page.xml"><ofd:CheckValue>${digest('SM3', new TextEncoder().encode(signed['Doc_0/Page.xml']))}</ofd:CheckValue></ofd:Reference>`
  const signature = root(
    'Signature',
    `<ofd:SignedInfo><ofd:References CheckMethod="SM3">${reference}</ofd:References></ofd:SignedInfo>`,
  )

  it('are not written with a broken signature unless that is wanted', () => {
    const kernel = open({ ...signed, 'Sign/S1.xml': signature })
    // The request names the part and the upload then fills it, so the two belong together in this
    // order.
    const store = (name: string) => {
      kernel.request({ op: 'preparePart', path: name, render: false })
      kernel.upload('vornhall_formats_upload', new TextEncoder().encode('<a/>'))
    }
    // No signature refers to this part, so adding it and writing must succeed. Replacing the
    // signed page afterwards is what makes the next write fail.
    store('Doc_0/Other.xml')
    kernel.request({ op: 'write' })
    store('Doc_0/Page.xml')
    expect(() => kernel.request({ op: 'write' })).toThrow(/would break the electronic signature/)
    kernel.request({ op: 'write', allowInvalidSignatures: true })
    expect(kernel.save().length).toBeGreaterThan(500)
  })

  it('know the standard digests', () => {
    const abc = new TextEncoder().encode('abc')
    // SM3 is asked for by its object identifier here, whereas the signature above uses its short
    // name. Both must be understood, and an unknown method gives nothing instead of throwing.
    expect(digest('1.2.156.10197.1.401', abc)).toBe('Zsfw9GLu7dnR8tRr3BDk4kFnxIdc8veiKX2gK49LqOA=')
    expect(digest('MD5', abc)).toBe('kAFQmDzST7DWlj99KOF/cg==')
    expect(digest('unknown', abc)).toBeUndefined()
  })
})
