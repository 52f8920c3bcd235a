/*
 * Works out the text of a DATE or TIME field from its instruction and the current local time. The
 * instruction is split into a name and switches, the picture is taken from the switches, and its
 * parts are replaced by numbers. Where that can't be done faithfully, the result falls back to the
 * stored text, or to nothing where no form is given.
 */
import { type FieldNode, tokenizeFieldInstruction } from '@/word/model'

const pad = (value: number, length: number): string => String(value).padStart(length, '0')

/**
 * What a DATE or TIME field shows; its stored result where its picture asks for more than plain numbers. Nothing where it
 * leaves the form to whoever shows it.
 */
export function evaluateDateField(
  { instruction, cachedText = '', locked }: Pick<FieldNode, 'instruction' | 'cachedText' | 'locked'>,
  now = new Date(),
): string | undefined {
  // Comes before all other checks: a locked field keeps its stored text even without an
  // instruction.
  if (locked) return cachedText
  if (!instruction?.trim()) return undefined
  const [name, ...switches] = tokenizeFieldInstruction(instruction)
  const picture = pictureOf(switches)
  const year = now.getFullYear()
  const isTime = name?.toUpperCase() === 'TIME'
  if (isTime && !switches.includes('\\@')) return undefined
  if (!(isTime || name?.toUpperCase() === 'DATE') || !picture || !(year >= 0 && year <= 9999)) return cachedText
  // For the 12-hour forms, `hours % 12 || 12` makes both 0 and 12 show as 12.
  const hours = now.getHours()
  const timeTokens = {
    HH: pad(hours, 2),
    H: String(hours),
    hh: pad(hours % 12 || 12, 2),
    h: String(hours % 12 || 12),
    mm: pad(now.getMinutes(), 2),
    m: String(now.getMinutes()),
    ss: pad(now.getSeconds(), 2),
    s: String(now.getSeconds()),
    'am/pm': hours < 12 ? 'AM' : 'PM',
    'AM/PM': hours < 12 ? 'AM' : 'PM',
  }
  const tokens: Readonly<Record<string, string>> = {
    yyyy: pad(year, 4),
    yy: pad(year % 100, 2),
    MM: pad(now.getMonth() + 1, 2),
    M: String(now.getMonth() + 1),
    dd: pad(now.getDate(), 2),
    d: String(now.getDate()),
    ...(isTime && timeTokens),
  }
  // `am/pm` is tried first, or its `m` would be read as minutes. "h:mm am/pm" at 15:05 gives the
  // parts h, :, mm, a space and am/pm, and so "3:05 PM". A run of one letter stays whole, so "MMM"
  // is no known token and the stored text is used.
  const parts = picture.match(isTime ? /am\/pm|AM\/PM|([yMdHhms])\1*|[^yMdHhms]/g : /y+|M+|d+|[^yMd]+/g) ?? []
  const isKnown = (part: string) => part in tokens || (isTime ? /^[ .,:/-]$/ : /^[ .,/-]+$/).test(part)
  if (!parts.every(isKnown) || !parts.some((part) => part in tokens)) return cachedText
  return parts.map((part) => tokens[part] ?? part).join('')
}

/** Nothing when the field has switches that mean more than the date's picture. */
function pictureOf(switches: readonly string[]): string | undefined {
  let picture: string | undefined
  // Switches are read as pairs of name and value. A second picture fails the first test and ends
  // in the `else`, so it gives nothing too.
  for (let index = 0; index < switches.length; index += 2) {
    const [name, value] = switches.slice(index, index + 2)
    if (name === '\\@' && value !== undefined && picture === undefined) picture = value
    else if (name !== '\\*' || !/^(?:MERGEFORMAT|CHARFORMAT)$/i.test(value ?? '')) return undefined
  }
  return picture
}
