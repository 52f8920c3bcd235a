import type { TextRange, WordPosition } from '@/word/model'
import { atomicInlines, elementOf, isInAtomic } from '../mapping/inline-places'
import { diffText } from './text-difference'

/** A word of the pages that a keyboard takes back, to correct it or to go on in it. */
export interface TakenWord {
  /** What the keyboard sees of it, with the numbers of notes. */
  readonly text: string
  /** Where each character of that text stands, and at last where the word ends. */
  readonly places: readonly WordPosition[]
  /** Which characters only show a note or another object. */
  readonly isObject: readonly boolean[]
}

function liveRange({ startContainer, startOffset, endContainer, endOffset }: AbstractRange): Range {
  const range = new Range()
  range.setStart(startContainer, startOffset)
  range.setEnd(endContainer, endOffset)
  return range
}

/**
 * Takes notes and other objects out of what an input method is about to replace. Chromium leaves letters alone that are
 * to stay, and where these end at an object, it loses the whole composition.
 */
export function removeObjects(target: AbstractRange): void {
  if (target.collapsed) return
  const range = liveRange(target)
  const objects = atomicInlines(elementOf(range.commonAncestorContainer)!)
  for (const object of objects.filter((one) => range.intersectsNode(one))) object.remove()
}

/** Reads a word before the browser changes it. */
export function takenWord(
  target: AbstractRange,
  word: TextRange,
  positionAt: (node: Node, offset: number) => WordPosition | undefined,
): TakenWord {
  const { startContainer, startOffset, endContainer, endOffset } = target
  const range = liveRange(target)
  const root = range.commonAncestorContainer
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const places: WordPosition[] = []
  const isObject: boolean[] = []
  let text = ''
  for (let node = root instanceof Text ? root : texts.nextNode(); node; node = texts.nextNode()) {
    if (!range.intersectsNode(node)) continue
    const [data, isMark] = [node.nodeValue ?? '', isInAtomic(node)]
    const end = node === endContainer ? endOffset : data.length
    for (let at = node === startContainer ? startOffset : 0; at < end; at++) {
      const place = positionAt(node, at)
      if (!place) continue
      places.push(place)
      isObject.push(isMark)
      text += data[at]
    }
  }
  return { text, places: [...places, word.focus], isObject }
}

/**
 * What a new text changes of a word, which now stands at `range`. What comes before stays as it looks, with its marks of
 * other changes, and so do notes: who writes letters anew doesn't mean the note behind them. Up to there it is written to
 * its end, where the caret goes on.
 */
export function changeOfWord(
  { text, places, isObject }: TakenWord,
  range: TextRange,
  wanted: string,
): { readonly range: TextRange; readonly text: string } {
  const { start, removed, inserted } = diffText(text, wanted)
  let end = start + removed.length
  if (inserted !== '') while (end > start && isObject[end - 1]) end--
  let written = inserted
  while (end < text.length && !isObject[end]) written += text[end++]
  const shift = range.focus.offset - places.at(-1)!.offset
  const at = (index: number): WordPosition => ({ ...places[index]!, offset: places[index]!.offset + shift })
  return { range: { anchor: at(start), focus: at(end) }, text: written }
}
