import { SaxesParser } from 'saxes'
import { decodeXmlBytes, readZip } from '@/ooxml'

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
  parser.write(decodeXmlBytes(bytes)).close()
  return fault
}

/** Fails when a strict parser can't read a part, unless the part had the same fault before. */
export function assertStrictXml(before: Uint8Array, after: Uint8Array): void {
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
