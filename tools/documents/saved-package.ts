import { SaxesParser } from 'saxes'
import { assertOfficePackageIntegrity, decodeXmlBytes, readZip } from '@/ooxml'

/** What a paste can bring at worst: U+0000 to U+FFFF, where nearly all halves of surrogate pairs stand alone. */
export const EVERY_CHARACTER = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code)).join('')

const isSame = (one: Uint8Array, other: Uint8Array) => one.length === other.length && Buffer.compare(one, other) === 0

/** Names of parts that came, went or have other bytes. */
export function changedParts(before: Uint8Array, after: Uint8Array): string[] {
  const [old, next] = [readZip(before), readZip(after)]
  return [...new Set([...old.keys(), ...next.keys()])].filter((name) => {
    const [one, other] = [old.get(name)?.bytes(), next.get(name)?.bytes()]
    return !one || !other || !isSame(one, other)
  })
}

/** What a strict parser says against a part. */
function faultOf(bytes: Uint8Array): string | undefined {
  const parser = new SaxesParser({ xmlns: true, position: false })
  let fault: string | undefined
  parser.on('error', ({ message }) => (fault ??= message))
  try {
    parser.write(decodeXmlBytes(bytes)).close()
  } catch (error) {
    return (error as Error).message
  }
  return fault
}

const EXTENSIONS = { word: 'docx', ppt: 'pptx', xl: 'xlsx', visio: 'vsdx' } as const

/**
 * Fails when a strict parser can't read a part, or other programs would refuse the package, unless all that was so
 * before.
 */
export function assertStrictXml(before: Uint8Array, after: Uint8Array): void {
  const names = [...readZip(after).keys()]
  for (const [folder, extension] of Object.entries(EXTENSIONS)) {
    if (names.some((name) => name.startsWith(`${folder}/`))) {
      assertOfficePackageIntegrity(after, `saved.${extension}`, before)
    }
  }
  const old = readZip(before)
  const faults: string[] = []
  for (const [name, part] of readZip(after)) {
    if (!/\.(?:xml|rels|vml)$/i.test(name)) continue
    const [known, bytes] = [old.get(name)?.bytes(), part.bytes()]
    if (known && isSame(known, bytes)) continue
    const fault = faultOf(bytes)
    if (fault && !(known && faultOf(known) === fault)) faults.push(`${name}: ${fault}`)
  }
  if (faults.length > 0) throw new Error(faults.join('\n    '))
}

/** What tells when the file was saved, and how often. */
const DATED = /<(?:dcterms:modified|cp:revision|cp:lastModifiedBy)\b.*?<\/[\w:]+>/g

export type Parts = ReadonlyMap<string, string>

/** What a file says, part by part. */
export function partsOf(bytes: Uint8Array): Parts {
  const textOf = (part: Uint8Array) => Buffer.from(part).toString('latin1')
  if (bytes[0] !== 0x50) return new Map([['text', textOf(bytes)]])
  return new Map(
    Array.from(readZip(bytes), ([name, part]) => {
      const text = textOf(part.bytes())
      return [name, name === 'docProps/core.xml' ? text.replaceAll(DATED, '') : text]
    }),
  )
}

/** The first part that differs, and how. */
export function partingOf(a: Parts, b: Parts, isIgnored: (name: string) => boolean = () => false): string | undefined {
  for (const name of new Set([...a.keys(), ...b.keys()])) {
    if (isIgnored(name)) continue
    const [one, other] = [a.get(name), b.get(name)]
    if (one === other) continue
    if (one === undefined || other === undefined) return `${name} ${one === undefined ? 'came' : 'went'}`
    let at = 0
    while (one[at] === other[at]) at++
    const near = (text: string) => JSON.stringify(text.slice(Math.max(0, at - 60), at + 60))
    return `${name}: ${near(one)} became ${near(other)}`
  }
  return undefined
}
