import { type FieldNode, tokenizeFieldInstruction } from '@/word/model'

const pad = (value: number, length: number): string => String(value).padStart(length, '0')

/** What a DATE field shows; its stored result where its picture asks for more than plain dates. */
export function evaluateDateField(
  { instruction, cachedText = '', locked }: Pick<FieldNode, 'instruction' | 'cachedText' | 'locked'>,
  now = new Date(),
): string | undefined {
  if (locked) return cachedText
  if (!instruction?.trim()) return undefined
  const [name, ...switches] = tokenizeFieldInstruction(instruction)
  const picture = pictureOf(switches)
  const year = now.getFullYear()
  if (name?.toUpperCase() !== 'DATE' || !picture || !(year >= 0 && year <= 9999)) return cachedText
  const tokens: Readonly<Record<string, string>> = {
    yyyy: pad(year, 4),
    yy: pad(year % 100, 2),
    MM: pad(now.getMonth() + 1, 2),
    M: String(now.getMonth() + 1),
    dd: pad(now.getDate(), 2),
    d: String(now.getDate()),
  }
  const parts = picture.match(/y+|M+|d+|[^yMd]+/g) ?? []
  const isKnown = (part: string) => part in tokens || /^[ .,/-]+$/.test(part)
  if (!parts.every(isKnown) || !parts.some((part) => part in tokens)) return cachedText
  return parts.map((part) => tokens[part] ?? part).join('')
}

/** Nothing when the field has switches that mean more than the date's picture. */
function pictureOf(switches: readonly string[]): string | undefined {
  let picture: string | undefined
  for (let index = 0; index < switches.length; index += 2) {
    const [name, value] = switches.slice(index, index + 2)
    if (name === '\\@' && value !== undefined && picture === undefined) picture = value
    else if (name !== '\\*' || !/^(?:MERGEFORMAT|CHARFORMAT)$/i.test(value ?? '')) return undefined
  }
  return picture
}
