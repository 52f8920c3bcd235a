import { splitGraphemes } from '@/text/scripts'

/** So many units around an offset hold every character that a caret could stand in. */
const REACH = 64

/** Where the character before an offset begins, as readers see characters. 0 at the start. */
export function previousGraphemeBoundary(text: string, offset: number): number {
  if (offset <= 0) return 0
  const from = safeStart(text, Math.max(0, offset - REACH))
  const last = splitGraphemes(text.slice(from, offset)).at(-1) ?? ''
  return offset - last.length
}

export function nextGraphemeBoundary(text: string, offset: number): number {
  if (offset >= text.length) return text.length
  const [first = ''] = splitGraphemes(text.slice(offset, offset + REACH))
  return offset + first.length
}

const safeStart = (text: string, index: number): number => {
  const unit = text.charCodeAt(index)
  return index > 0 && unit >= 0xdc00 && unit <= 0xdfff ? index - 1 : index
}
