/** Half of an id that documents accept: a whole number or a GUID in braces. */
const ACCEPTED = /^(?:-?\d+|\{[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}\})$/i

const SEEDS = [0x811c9dc5, 0x01234567, 0x89abcdef, 0x5bd1e995]

function hash(text: string, seed: number): string {
  let value = seed
  for (let i = 0; i < text.length; i++) value = Math.imul(value ^ text.charCodeAt(i), 16_777_619)
  value = Math.imul(value ^ (value >>> 15), 0x2c1b3c6d)
  value ^= value >>> 12
  return (value >>> 0).toString(16).padStart(8, '0')
}

/** An id as documents want it: the text itself where it is one, else a GUID that only depends on the text. */
export function drawingmlDiagramModelId(text: string): string {
  if (ACCEPTED.test(text)) return text
  const digits = SEEDS.map((seed) => hash(text, seed))
    .join('')
    .toUpperCase()
  const variant = '89AB'[parseInt(digits[16]!, 16) % 4]!
  const parts = [
    digits.slice(0, 8),
    digits.slice(8, 12),
    `4${digits.slice(13, 16)}`,
    variant + digits.slice(17, 20),
    digits.slice(20),
  ]
  return `{${parts.join('-')}}`
}
