/*
 * Builds the compressed CMap stream that leads from the codes in a font's drawn text back to
 * Unicode.
 */
import { deflate, latin1Bytes, PdfDict, PdfName, PdfStream } from '@/kernels/pdf-core'

/** Says what the codes of a font mean, each of so many bytes: for searching and copying. */
export function unicodeMap(used: readonly { readonly id: number; readonly text: string }[], bytes: 1 | 2): PdfStream {
  // Codes are padded to their full length: id 65 becomes <41> with one byte and <0041> with two.
  const code = (id: number) => `<${id.toString(16).padStart(2 * bytes, '0')}>`
  // Works on UTF-16 units, so a sign beyond U+FFFF comes out as its surrogate pair, eight digits.
  const hex = (value: string) =>
    Array.from({ length: value.length }, (_, index) => value.charCodeAt(index).toString(16).padStart(4, '0')).join('')
  let blocks = ''
  // A bfchar block may hold at most 100 entries, so 250 signs make blocks of 100, 100 and 50.
  // Without signs there is no block.
  for (let start = 0; start < used.length; start += 100) {
    const lines = used.slice(start, start + 100)
    const entries = lines.map(({ id, text }) => `${code(id)} <${hex(text)}>\n`).join('')
    blocks += `${lines.length} beginbfchar\n${entries}endbfchar\n`
  }
  const map = `/CIDInit /ProcSet findresource begin
12 dict begin
begincmap
/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def
/CMapName /Adobe-Identity-UCS def
/CMapType 2 def
1 begincodespacerange
${code(0)} ${code(256 ** bytes - 1)}
endcodespacerange
${blocks}endcmap
CMapName currentdict /CMap defineresource pop
end
end`
  return new PdfStream(PdfDict.of({ Filter: PdfName.of('FlateDecode') }), deflate(latin1Bytes(map)))
}
