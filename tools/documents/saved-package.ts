import { SaxesParser } from 'saxes'
import { decodeXmlBytes, readZip } from '@/ooxml'

/** What a paste can bring at worst: U+0000 to U+FFFF, where nearly all halves of surrogate pairs stand alone. */
export const EVERY_CHARACTER = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code)).join('')

/** Names of parts that came, went or have other bytes. */
export function changedParts(before: Uint8Array, after: Uint8Array): string[] {
  const [old, next] = [readZip(before), readZip(after)]
  return [...new Set([...old.keys(), ...next.keys()])].filter((name) => {
    const [one, other] = [old.get(name)?.bytes(), next.get(name)?.bytes()]
    return !one || !other || one.length !== other.length || one.some((byte, index) => byte !== other[index])
  })
}

/** What a strict parser says against a part. */
function faultOf(bytes: Uint8Array): string | undefined {
  const parser = new SaxesParser({ xmlns: true })
  let fault: string | undefined
  parser.on('error', ({ message }) => (fault ??= message))
  parser.write(decodeXmlBytes(bytes)).close()
  return fault?.replace(/^\d+:\d+: /, '')
}

/** Fails when a strict parser can't read a part, unless the part had the same fault before. */
export function assertStrictXml(before: Uint8Array, after: Uint8Array): void {
  const [old, next] = [readZip(before), readZip(after)]
  const faults = changedParts(before, after).flatMap((name) => {
    const part = next.get(name)
    if (!part || !/\.(?:xml|rels|vml)$/i.test(name)) return []
    const fault = faultOf(part.bytes())
    if (!fault) return []
    const known = old.get(name)
    return known && faultOf(known.bytes()) === fault ? [] : [`${name}: ${fault}`]
  })
  if (faults.length > 0) throw new Error(faults.join('\n    '))
}
