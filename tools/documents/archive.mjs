// node tools/documents/archive.mjs FILE.pdf...
// Says where files for archives break the published rules (PDF/A-2b, ISO 19005-2): what they must hold, what they must
// not, and whether their texts can be found. It reads what this suite writes, which is a small part of the format.
import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import {
  decodePDFRawStream,
  PDFArray,
  PDFBool,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFRawStream,
  PDFStream,
} from '@cantoo/pdf-lib'
import * as fontkit from 'fontkit'
import { compactFontWidths } from './compact-font.mjs'

/**
 * `checkRecord` reports kinds of action that are not listed, such as `JavaScript` or `Launch`.
 */
const ACTIONS = ['GoTo', 'GoToR', 'GoToE', 'Thread', 'URI', 'Named', 'SubmitForm']
const NOTES =
  'Text Link FreeText Line Square Circle Polygon PolyLine Highlight Underline Squiggly StrikeOut Stamp Caret Ink Popup FileAttachment Widget PrinterMark TrapNet Watermark'
const BLENDINGS =
  'Normal Compatible Multiply Screen Overlay Darken Lighten ColorDodge ColorBurn HardLight SoftLight Difference Exclusion Hue Saturation Color Luminosity'
/**
 * The operators of inline pictures, BI, ID and EI, are not listed, so `checkDrawing` reports them.
 * Its tokens couldn't tell raw picture bytes from operators.
 */
const OPERATORS = new Set(
  (
    'b B b* B* BDC BMC BT BX c cm CS cs d d0 d1 Do DP EMC ET EX f F f* G g gs h i j J l m M MP n q Q re RG rg ri s S SC ' +
    'sc SCN scn sh T* Tc Td TD Tf Tj TJ TL Tm Tr Ts Tw Tz v w W W* y \' "'
  ).split(' '),
)
/** Of states that are kept one within another. */
const DEEPEST = 28

/**
 * Anything but a name gives undefined, so callers can compare at once without asking for the type
 * first.
 */
const nameOf = (value) => (value instanceof PDFName ? value.decodeText() : undefined)
/**
 * `lookup` follows references to the object itself. A missing dictionary gives undefined, which
 * lets calls be nested. Streams have no `lookup`: pass their `dict`.
 */
const get = (dict, key) => dict?.lookup(PDFName.of(key))
const dictOf = (value) => (value instanceof PDFStream ? value.dict : value instanceof PDFDict ? value : undefined)
/**
 * What is missing or no array gives an empty list, so loops over it do nothing.
 */
const listOf = (value) =>
  value instanceof PDFArray ? Array.from({ length: value.size() }, (_, i) => value.lookup(i)) : []
const numbersOf = (value) => listOf(value).map((one) => one.asNumber())

/**
 * Empty for a file that keeps the rules.
 *
 * @param {Uint8Array} bytes
 * @returns {Promise<string[]>}
 */
export async function archiveFaults(bytes) {
  // A set, because the same fault often occurs at many places and is to be told once.
  const faults = new Set()
  // Gives undefined whatever happens, so that a check can report and leave in one statement.
  const must = (isKept, fault) => void (isKept || faults.add(fault))
  // In latin1 each byte is one character, so the patterns below test bytes. The buffer shares the
  // memory of `bytes`.
  const ends = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1')
  must(/^%PDF-1\.[0-7][\r\n]+%[\x80-\xff]{4}/.test(ends), 'The head of the file is not as it must be.')
  must(/%%EOF[\r\n]{0,2}$/.test(ends), 'Something follows the end of the file.')

  // Otherwise loading would write a new producer and modification date, and `checkMetadata` would
  // compare those. Encrypted files would throw here instead of being reported as a fault.
  const file = await PDFDocument.load(bytes, { updateMetadata: false, ignoreEncryption: true })
  const { context, catalog } = file
  must(!context.trailerInfo.Encrypt, 'The file is encrypted.')
  must(context.trailerInfo.ID, 'The file has no ID.')
  for (const key of ['AA', 'Requirements', 'Perms']) must(!get(catalog, key), `The catalog holds ${key}.`)
  must(!get(dictOf(get(catalog, 'Names')), 'JavaScript'), 'The file has scripts.')
  // Must come before the checks of records and pages, which judge colours by it. It is undefined
  // if the file names no usable profile.
  const colors = checkOutputIntent(catalog, must)
  checkMetadata(file, must)

  // Objects refer to each other, and direct ones may be reached more than once. Each dictionary is
  // checked once.
  const seen = new Set()
  const visit = (value) => {
    // References inside arrays and dictionaries are not followed: they are neither, so `visit`
    // returns. What they point to comes up in the loop over the indirect objects below.
    if (value instanceof PDFArray) return value.asArray().forEach(visit)
    const dict = dictOf(value)
    if (!dict || seen.has(dict)) return
    seen.add(dict)
    checkRecord(dict, value, colors, must)
    for (const entry of dict.values()) visit(entry)
  }
  for (const [, object] of context.enumerateIndirectObjects()) visit(object)

  for (const page of file.getPages()) {
    const { width, height } = page.getSize()
    must(Math.min(width, height) >= 3 && Math.max(width, height) <= 14400, 'A page is too small or too large.')
    must(!page.node.get(PDFName.of('AA')), 'A page has actions of its own.')
    const group = get(page.node, 'Group')
    if (group) must(get(group, 'CS') || colors, 'A page names no colours to mix in.')
    // The contents may be one stream, an array of streams or absent. The last gives no parts, and
    // an empty page passes.
    const contents = page.node.Contents()
    const parts = (contents instanceof PDFArray ? listOf(contents) : [contents ?? []].flat()).map(decoded)
    // The parts are checked as one, since a state kept in one may be taken back in the next. The
    // line break keeps `Q` at the end of one and `q` at the start of the next from becoming `Qq`.
    checkDrawing(Buffer.concat(parts.flatMap((part) => [part, Buffer.from('\n')])), page.node.Resources(), colors, must)
  }
  return [...faults]
}

const decoded = (stream) => Buffer.from(decodePDFRawStream(stream).decode())

/** The colours that the file is made for: "RGB", "GRAY" or "CMYK". */
function checkOutputIntent(catalog, must) {
  const intents = listOf(get(catalog, 'OutputIntents')).filter((one) => nameOf(get(one, 'S')) === 'GTS_PDFA1')
  must(intents.length === 1, 'The file must say once which colours it is made for.')
  const [intent] = intents
  if (!intent) return undefined
  must(get(intent, 'OutputConditionIdentifier'), 'The output intent has no name.')
  const profile = get(intent, 'DestOutputProfile')
  // `void` makes the result undefined, so that device CMYK colours are then reported as well.
  if (!(profile instanceof PDFRawStream)) return void must(false, 'The output intent has no colour profile.')
  const bytes = decoded(profile)
  const text = (start) => bytes.toString('latin1', start, start + 4)
  // A profile begins with its own length, and the mark `acsp` stands at byte 36. The version is at
  // byte 8, the kind of device at 12 and the colour space at 16.
  must(bytes.readUInt32BE(0) === bytes.length && text(36) === 'acsp', 'The colour profile is damaged.')
  must(
    bytes[8] <= 4 && ['prtr', 'mntr'].includes(text(12)),
    'The colour profile is of a kind that archives do not take.',
  )
  // The field has four characters, so RGB comes with a space at its end, which would miss the
  // table below.
  const space = text(16).trim()
  must(
    get(profile.dict, 'N')?.asNumber() === { GRAY: 1, RGB: 3, CMYK: 4 }[space],
    'The colour profile has other colours.',
  )
  return space
}

/** What the file says of itself stands in two places, which must agree. */
function checkMetadata(file, must) {
  const stream = get(file.catalog, 'Metadata')
  if (!(stream instanceof PDFStream)) return must(false, 'The file has no metadata.')
  const xml = decoded(stream).toString('utf8')
  // A value may be an element or an attribute. Tags within an element are dropped:
  // `<dc:title><rdf:Alt><rdf:li>Plan</rdf:li></rdf:Alt></dc:title>` gives `Plan`. Entities are
  // replaced in a single pass, so `&amp;lt;` becomes `&lt;` and not `<`. What isn't found gives
  // undefined.
  const valueOf = (name) => {
    const found = new RegExp(`<${name}[^>]*>([^]*?)</${name}>|\\b${name}="([^"]*)"`).exec(xml)
    const text = found && (found[1] ?? found[2]).replace(/<[^>]*>/g, '').trim()
    return text?.replace(
      /&(lt|gt|quot|apos|amp);/g,
      (_, key) => ({ lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' })[key],
    )
  }
  must(
    /^<\?xpacket begin=["'](?:\ufeff)?["'] id=["']W5M0MpCehiHzreSzNTczkc9d["']/.test(xml),
    'The metadata has no head.',
  )
  must(
    valueOf('pdfaid:part') === '2' && valueOf('pdfaid:conformance') === 'B',
    'The metadata does not call it PDF/A-2b.',
  )
  // Compared in whole seconds, because the two places may write times with different precision and
  // zones.
  const time = (value) => (value ? Math.floor(new Date(value).getTime() / 1000) : undefined)
  for (const [what, said, written] of [
    ['title', file.getTitle(), valueOf('dc:title')],
    ['author', file.getAuthor(), valueOf('dc:creator')],
    ['subject', file.getSubject(), valueOf('dc:description')],
    ['keywords', file.getKeywords(), valueOf('pdf:Keywords')],
    ['producer', file.getProducer(), valueOf('pdf:Producer')],
    ['creator', file.getCreator(), valueOf('xmp:CreatorTool')],
    ['creation date', time(file.getCreationDate()), time(valueOf('xmp:CreateDate'))],
    ['modification date', time(file.getModificationDate()), time(valueOf('xmp:ModifyDate'))],
  ]) {
    // What the document information leaves out may be missing or present in the metadata. What it
    // says must stand there exactly.
    must(said === undefined || said === written, `The ${what} is "${said}" in one place and "${written}" in the other.`)
  }
}

/**
 * Called for each dictionary, whatever it is for. As `Type` may be left out, records are also
 * recognised by entries typical of them, such as `Rect` for notes.
 */
function checkRecord(dict, value, colors, must) {
  const [type, subtype, kind] = ['Type', 'Subtype', 'S'].map((key) => nameOf(get(dict, key)))
  if (value instanceof PDFStream) {
    // In a stream `F` names an outside file, while in a note it holds the flags read further down.
    // That is why this check is for streams alone.
    for (const key of ['F', 'FFilter', 'FDecodeParms']) must(!get(dict, key), 'Data lie outside of the file.')
    // A filter is a name or an array of names, and both are put into one list. The array itself
    // becomes undefined there, which matches nothing.
    const filters = [get(dict, 'Filter'), ...listOf(get(dict, 'Filter'))].map(nameOf)
    must(
      !filters.some((name) => name === 'LZWDecode' || name === 'Crypt'),
      'Data are packed in a way that is forbidden.',
    )
    for (const key of ['OPI', 'Alternates', 'Ref', 'PS']) must(!get(dict, key), `A picture or form holds ${key}.`)
    must(subtype !== 'PS', 'A part of a page is a program.')
    // The library has one object for true, so comparing identity is enough.
    must(get(dict, 'Interpolate') !== PDFBool.True, 'A picture asks to be smoothed.')
  }
  // Sees spaces given as a plain name. Those chosen while drawing are left to `checkDrawing`.
  const spaces = [get(dict, 'ColorSpace'), get(dict, 'CS')].map(nameOf)
  must(!spaces.includes('DeviceCMYK') || colors === 'CMYK', 'Colours are for another kind of printing.')
  if (type === 'ExtGState' || get(dict, 'SMask') || get(dict, 'BM')) {
    must(!get(dict, 'TR') && !get(dict, 'HTP'), 'A state of drawing changes how colours are printed.')
    const blending = nameOf(get(dict, 'BM'))
    must(!blending || BLENDINGS.split(' ').includes(blending), `Colours are mixed by ${blending}.`)
  }
  // `S` alone proves nothing, since groups and output intents have it too. Without a `Type`, an
  // address or a script must be there as well.
  if (type === 'Action' || (kind && (get(dict, 'URI') || get(dict, 'JS')))) {
    must(ACTIONS.includes(kind), `The action ${kind} is forbidden.`)
  }
  if (type === 'Annot' || get(dict, 'Rect')) {
    // Missing flags count as 0 and fail, because the bit for printing (4) must be set. 4 passes,
    // and so does 68, as 64 is outside the mask. 6 fails, for it also has the bit for hidden (2).
    const flags = get(dict, 'F')?.asNumber() ?? 0
    must(NOTES.split(' ').includes(subtype), `Notes of the kind ${subtype} are forbidden.`)
    // Printed, and neither invisible, hidden nor left out on the screen.
    must(
      subtype === 'Popup' || (flags & 0b1_0010_0111) === 0b100,
      `A note of the kind ${subtype} may be hidden or not printed.`,
    )
    must(
      ['Popup', 'Link'].includes(subtype) || get(dict, 'AP'),
      `A note of the kind ${subtype} has no look of its own.`,
    )
    must(!get(dict, 'AA'), 'A note has actions of its own.')
  }
  // The inner fonts of composite ones are skipped here: `checkFont` reaches them through the outer
  // font, which holds the name and the map to Unicode.
  if (type === 'Font' && !subtype.startsWith('CIDFont')) checkFont(dict, subtype, must)
}

function checkFont(font, subtype, must) {
  // Its letters are small drawings in the file itself, so there is no font program to ask for.
  if (subtype === 'Type3') return
  const name = nameOf(get(font, 'BaseFont'))
  // A composite font keeps its descriptor in its one descendant, a simple font in itself.
  const inner = subtype === 'Type0' ? listOf(get(font, 'DescendantFonts'))[0] : font
  const descriptor = get(inner, 'FontDescriptor')
  must(
    ['FontFile', 'FontFile2', 'FontFile3'].some((key) => get(descriptor, key)),
    `The font ${name} is not in the file.`,
  )
  must(get(font, 'ToUnicode'), `Texts in the font ${name} can't be found.`)
  if (nameOf(get(inner, 'Subtype')) === 'CIDFontType2')
    must(get(inner, 'CIDToGIDMap'), `The font ${name} has no map of its letters.`)
}

/** By the font program itself, in thousandths of the font's size. */
function drawnWidths(descriptor) {
  const compact = get(descriptor, 'FontFile3')
  // Gives a function from code to width, as the other branch does.
  if (compact) return compactFontWidths(decoded(compact))
  const program = fontkit.create(decoded(get(descriptor, 'FontFile2')))
  // The code is used as the number of the glyph. An advance of 1229 in a font of 2048 units gives
  // about 600.
  return (code) => (program.getGlyph(code).advanceWidth / program.unitsPerEm) * 1000
}

/** The letters that a composite font draws: how wide they are said to be, and are. */
const fonts = new WeakMap()
function lettersOf(font) {
  // Kept by font dictionary, so that pages sharing a font share its widths and the codes already
  // checked. The weak map lets go of them with the document.
  let letters = fonts.get(font)
  if (letters) return letters
  const [inner] = listOf(get(font, 'DescendantFonts'))
  const descriptor = get(inner, 'FontDescriptor')
  const widths = new Map()
  const entries = listOf(get(inner, 'W'))
  // The list mixes two forms. `3 [500 600]` gives code 3 the width 500 and code 4 the width 600,
  // and takes two entries. `10 12 700` gives the codes 10 to 12 the width 700, and takes three.
  for (let at = 0; at < entries.length;) {
    const first = entries[at].asNumber()
    if (entries[at + 1] instanceof PDFArray) {
      numbersOf(entries[at + 1]).forEach((width, index) => widths.set(first + index, width))
      at += 2
    } else {
      for (let code = first; code <= entries[at + 1].asNumber(); code++) widths.set(code, entries[at + 2].asNumber())
      at += 3
    }
  }
  // Lines that begin with a code of four digits and a second bracket count: `<0003> <0041>` makes
  // code 3 known.
  const unicode = get(font, 'ToUnicode')
  letters = {
    name: nameOf(get(font, 'BaseFont')),
    // Codes missing from the list have the font's default width, or 1000 if it names none.
    widthOf: (code) => widths.get(code) ?? get(inner, 'DW')?.asNumber() ?? 1000,
    drawnWidthOf: drawnWidths(descriptor),
    known: new Set(
      unicode
        ? [
            ...decoded(unicode)
              .toString('latin1')
              .matchAll(/^\s*<([0-9a-f]{4})>\s*</gim),
          ].map(([, code]) => parseInt(code, 16))
        : [],
    ),
    checked: new Set(),
  }
  fonts.set(font, letters)
  return letters
}

function checkText(font, hex, must) {
  // Simple fonts have codes of one byte, which the groups of four digits below would misread.
  if (nameOf(get(font, 'Subtype')) !== 'Type0') return
  const { name, widthOf, drawnWidthOf, known, checked } = lettersOf(font)
  // Two bytes make one code: `00030004` is read as 3 and 4.
  for (const [digits] of hex.matchAll(/[0-9a-f]{4}/gi)) {
    const code = parseInt(digits, 16)
    if (checked.has(code)) continue
    checked.add(code)
    // Glyph 0 is what a font shows for letters it doesn't have.
    must(code > 0, `The font ${name} draws a letter that it lacks.`)
    must(known.has(code), `A letter of the font ${name} can't be found by searching.`)
    // The difference of one thousandth leaves room for rounding.
    must(
      Math.abs(drawnWidthOf(code) - widthOf(code)) <= 1,
      `Letters of the font ${name} are not as wide as the file says.`,
    )
  }
}

function checkDrawing(bytes, resources, colors, must) {
  // Operands come before their operator. They gather here until one arrives, and are dropped once
  // it is handled.
  const operands = []
  let depth = 0
  let font
  // Strings are matched whole, so that a `q` or `Tf` inside a text isn't taken for an operator.
  // Brackets are tokens of their own, which leaves the texts of a `TJ` array side by side among
  // the operands.
  const tokens = /%[^\r\n]*|\((?:\\[^]|[^\\()])*\)|<<|>>|<[0-9a-fA-F\s]*>|[[\]]|\/[^\s()<>[\]{}/%]*|[^\s()<>[\]{}/%]+/g
  for (const [token] of bytes.toString('latin1').matchAll(tokens)) {
    // Comments are put here too, which does no harm: names and texts are picked from the operands
    // by how they begin.
    if (/^[-+.\d(<>[\]/%]/.test(token) || token === 'true' || token === 'false' || token === 'null') {
      operands.push(token)
      continue
    }
    // The last name before the operator, without its slash, is the key in that part of the
    // resources: `/F1 12 Tf` looks up `F1` among the fonts.
    const entry = (kind) => get(get(resources, kind), operands.findLast((one) => one.startsWith('/'))?.slice(1) ?? '')
    must(OPERATORS.has(token), `Pages are drawn by "${token}", which no program knows.`)
    if (token === 'q') must(++depth <= DEEPEST, `States are kept more than ${DEEPEST} deep.`)
    else if (token === 'Q') must(--depth >= 0, 'A state is taken back that was not kept.')
    else if (/^[kK]$/.test(token) || operands.includes('/DeviceCMYK'))
      must(colors === 'CMYK', 'Colours are for another kind of printing.')
    else if (token === 'Tf') font = entry('Font')
    else if (/^T[jJ]$/.test(token) && font) {
      // Just texts in hexadecimal are checked. The second character keeps `<<` of a dictionary
      // out, and spaces between digits are removed before they are grouped.
      for (const text of operands) if (/^<[^<]/.test(text)) checkText(font, text.slice(1, -1).replace(/\s/g, ''), must)
    } else if (token === 'Do' || token === 'sh' || token === 'gs') {
      const used = entry({ Do: 'XObject', sh: 'Shading', gs: 'ExtGState' }[token])
      must(used, `Pages use what the file lacks (${operands.at(-1)}).`)
      // A state of drawing isn't drawn itself, but its soft mask may have a form as its group,
      // which has to keep the same rules.
      const form = token === 'gs' ? get(get(used, 'SMask'), 'G') : used
      if (form instanceof PDFStream && nameOf(get(form.dict, 'Subtype')) === 'Form') {
        // A form without resources of its own uses those of what draws it. The call counts its
        // depth from 0, so each form must take back the states it keeps.
        checkDrawing(decoded(form), get(form.dict, 'Resources') ?? resources, colors, must)
      }
    }
    operands.length = 0
  }
  must(depth === 0, 'A state is kept and never taken back.')
}

// True when Node was started with this path. When imported, the module just offers
// `archiveFaults`.
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  for (const path of process.argv.slice(2)) {
    const faults = await archiveFaults(await readFile(path))
    console.log(`${path}: ${faults.length === 0 ? 'keeps the rules' : `\n  ${faults.join('\n  ')}`}`)
    // Sets the code without ending, so that the files after this one are still checked.
    if (faults.length > 0) process.exitCode = 1
  }
}
