import { JOINER } from '@/text/scripts'

/** Letters of the Arabic script that join the one before them and the one behind them. */
const JOINS_BOTH =
  /[\u0620\u0626\u0628\u062a-\u062e\u0633-\u0647\u0649\u064a\u066e\u066f\u0678-\u0687\u069a-\u06bf\u06c1\u06c2\u06cc\u06ce\u06d0\u06d1\u06fa-\u06fc\u06ff\u0750-\u0758\u075c-\u076a\u076d-\u0770\u0772\u0775-\u0777\u077a-\u077f]\p{M}*$/u
/** Letters that join the one before them at least. */
const JOINS_LAST = /^[\u0620\u0622-\u064a\u066e-\u0673\u0675-\u06d3\u06d5\u06ee\u06ef\u06fa-\u06fc\u06ff\u0750-\u077f]/

/** A letter may have some marks. */
const LONGEST = 8

const NON_JOINER = '\u200c'

/** Whether a style sheet keeps the letters of a text from joining those before it. */
function isKeptApart(before: Text, text: Text): boolean {
  for (let around = text.parentElement; around && !around.contains(before); around = around.parentElement) {
    if (getComputedStyle(around, '::before').content.includes(NON_JOINER)) return true
  }
  return false
}

/** The text next to a text node, if nothing parts them but the ends of lines. */
function textBeside(node: Text, block: Element, side: 'nextNode' | 'previousNode'): string {
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  walker.currentNode = node
  for (let found = walker[side](); found && found !== block; found = walker[side]()) {
    if (found instanceof HTMLBRElement) return ''
    if (!(found instanceof Text) || !found.data) continue
    for (let around = found.parentElement; around !== block; around = around!.parentElement) {
      if (getComputedStyle(around!).display !== 'inline') return ''
    }
    const isApart = side === 'nextNode' ? isKeptApart(node, found) : isKeptApart(found, node)
    return isApart ? '' : found.data
  }
  return ''
}

/**
 * A piece of Arabic text whose first and last letters look as they do within their word, though the rest of it stands on
 * another line or has another format. `at` is where it begins in its node.
 */
export function joinedLetters(piece: string, node: Text, at: number, block: Element): string {
  const end = at + piece.length
  const before = () =>
    at > 0 ? node.data.slice(Math.max(0, at - LONGEST), at) : textBeside(node, block, 'previousNode')
  const behind = () => (end < node.length ? node.data.slice(end, end + 1) : textBeside(node, block, 'nextNode'))
  const isJoined = JOINS_LAST.test(piece) && JOINS_BOTH.test(before())
  const goesOn = JOINS_BOTH.test(piece.slice(-LONGEST)) && JOINS_LAST.test(behind())
  return `${isJoined ? JOINER : ''}${piece}${goesOn ? JOINER : ''}`
}
