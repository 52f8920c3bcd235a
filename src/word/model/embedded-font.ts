/** Name records that hold a family or a PostScript name, and the platforms that write them in UTF-16. */
const NAME_IDS = [1, 6, 16]
const PLATFORMS = [0, 3]

/** Whether the bytes of an embedded font are really those of the family that it is filed under. */
export function fontNameMatches(family: string, font: { readonly name?: string }, bytes: Uint8Array): boolean {
  const wanted = comparable(family)
  if (comparable(font.name ?? '') === wanted) return true
  for (const name of fontNames(bytes)) if (comparable(name) === wanted) return true
  return false
}

const comparable = (name: string) => name.trim().toLocaleLowerCase()

/** The names in an OpenType or TrueType file; none where its tables run past its end. */
function* fontNames(bytes: Uint8Array): Generator<string, void> {
  const table = findNameTable(bytes)
  if (!table || table.length < 6) return
  const view = viewOf(table)
  const count = view.getUint16(2)
  const storage = view.getUint16(4)
  if (6 + count * 12 > table.length || storage > table.length) return
  const utf16 = new TextDecoder('utf-16be')
  for (let record = 6; record < 6 + count * 12; record += 12) {
    const length = view.getUint16(record + 8)
    const start = storage + view.getUint16(record + 10)
    const isName = PLATFORMS.includes(view.getUint16(record)) && NAME_IDS.includes(view.getUint16(record + 6))
    if (isName && length % 2 === 0 && start + length <= table.length) {
      yield utf16.decode(table.subarray(start, start + length))
    }
  }
}

function findNameTable(bytes: Uint8Array): Uint8Array | undefined {
  if (bytes.length < 12) return undefined
  const view = viewOf(bytes)
  const end = 12 + view.getUint16(4) * 16
  if (end > bytes.length) return undefined
  for (let entry = 12; entry < end; entry += 16) {
    if (view.getUint32(entry) !== 0x6e616d65) continue
    const start = view.getUint32(entry + 8)
    const length = view.getUint32(entry + 12)
    return start + length <= bytes.length ? bytes.subarray(start, start + length) : undefined
  }
  return undefined
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
