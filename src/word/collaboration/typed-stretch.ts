import { changesBetween } from '@/text/differences'
import {
  type DocxCommand,
  findParagraph,
  inlineLength,
  paragraphText,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import type { RemoteTransaction } from '@/word/session'
import { isLookOf } from './parcel'

/** Between paragraphs; a line feed is a line break within one. */
export const PARAGRAPH_MARK = '\r'

/** What typing has made of a paragraph, and of those that were split off it or joined to it meanwhile. */
export interface TypedStretch {
  readonly place: { readonly blockIds: readonly string[] }
  readonly from: string
  readonly to: string
}

/** The text of those paragraphs that there are. Nothing when there is none. */
export function stretchText(document: WordDocument, blockIds: readonly string[]): string | undefined {
  const found = blockIds.flatMap((id) => findParagraph(document, id) ?? [])
  return found.length > 0 ? found.map(paragraphText).join(PARAGRAPH_MARK) : undefined
}

/** Where a transaction has only typed; nothing for any other change. */
function typedIn({ intents }: RemoteTransaction) {
  const blockIds = new Set<string>()
  const following: string[] = []
  for (const [index, { command, createdBlockIds = [] }] of intents.entries()) {
    if (isLookOf(command, intents[index - 1]?.command)) continue
    if (command.type === 'text.insert' || command.type === 'paragraph.split') blockIds.add(command.at.blockId)
    else if (command.type === 'text.delete') {
      for (const end of [command.range.anchor, command.range.focus]) blockIds.add(end.blockId)
    } else if (command.type === 'paragraph.merge') {
      blockIds.add(command.firstBlockId)
      following.push(command.secondBlockId)
    } else if (command.type !== 'selection.set') return undefined
    following.push(...createdBlockIds)
  }
  const [first, ...others] = [...blockIds].filter((id) => !following.includes(id))
  return first === undefined || others.length > 0 ? undefined : { first, following }
}

/** What a transaction has typed, given what was typed before it and isn't confirmed yet. */
export function typedStretch(
  transaction: RemoteTransaction,
  { before, after }: { readonly before: WordDocument; readonly after: WordDocument },
  earlier: readonly TypedStretch[],
): TypedStretch | undefined {
  const typed = typedIn(transaction)
  if (!typed) return undefined
  const { first, following } = typed
  const known = earlier.findLast(({ place }) => place.blockIds.includes(first))?.place.blockIds ?? [first]
  const behind = known.indexOf(first) + 1
  const others = following.filter((id) => !known.includes(id))
  const blockIds = [...known.slice(0, behind), ...others, ...known.slice(behind)]
  const [from, to] = [stretchText(before, blockIds), stretchText(after, blockIds)]
  return from === undefined || to === undefined || from === to ? undefined : { place: { blockIds }, from, to }
}

/** Letters that follow one another as one. */
export function joinedStretches(stretches: readonly TypedStretch[]): readonly TypedStretch[] {
  const joined: TypedStretch[] = []
  for (const stretch of stretches) {
    const last = joined.at(-1)
    const isNext = last?.to === stretch.from && last.place.blockIds[0] === stretch.place.blockIds[0]
    if (isNext) joined.splice(-1, 1, { ...stretch, from: last.from })
    else joined.push(stretch)
  }
  return joined
}

type Place = TypedStretch['place']

/** Where each paragraph of a stretch begins in its text. */
export function beginnings(document: WordDocument, { blockIds }: Place) {
  let start = 0
  return blockIds.flatMap((blockId) => {
    const paragraph = findParagraph(document, blockId)
    if (!paragraph) return []
    const found = { blockId, start, end: start + inlineLength(paragraph.children) }
    start = found.end + PARAGRAPH_MARK.length
    return [found]
  })
}

/** What turns the text of some paragraphs into another. Paragraphs are split, but never joined. */
export function typingCommands(document: WordDocument, place: Place, text: string): readonly DocxCommand[] {
  const paragraphs = beginnings(document, place)
  const before = stretchText(document, place.blockIds) ?? ''
  return changesBetween(before, text)
    .toReversed()
    .flatMap((change) => {
      const { blockId, start, end } = paragraphs.findLast((one) => one.start <= change.start) ?? paragraphs[0]!
      const from = Math.min(change.start, end) - start
      const to = Math.min(change.end, end) - start
      const at = (offset: number): WordPosition => ({ blockId, offset })
      const lines = change.text.split(PARAGRAPH_MARK)
      const letters = lines.join('')
      // The later ones first, so that the earlier places hold.
      const splits = lines.slice(0, -1).map((_, index) => lines.slice(0, index + 1).join('').length)
      return [
        ...(to > from ? [{ type: 'text.delete', range: { anchor: at(from), focus: at(to) } } as const] : []),
        ...(letters ? [{ type: 'text.insert', at: at(from), text: letters } as const] : []),
        ...splits.toReversed().map((offset) => ({ type: 'paragraph.split', at: at(from + offset) }) as const),
      ]
    })
}
