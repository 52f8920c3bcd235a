import { changesBetween, mergeTexts, placeAfter, type TextChange } from '@/text/differences'
import { type TypedTexts, useTypedTexts } from '@/ui/document'
import { beginnings, stretchText, type TypedStretch, typingCommands } from '../../collaboration/typed-stretch'
import { findParagraph, inlineLength, type WordDocument, WordEditorError, type WordPosition } from '@/word/model'
import type { WordEditorController } from '@/word/session'

type Place = TypedStretch['place']

/** Behind what was put in at the same place, because that was typed before. */
function placeBehind(offset: number, changes: readonly TextChange[]): number {
  const here = changes.find(({ start, end }) => start === offset && end === offset)
  return placeAfter(offset, changes) + (here?.text.length ?? 0)
}

export interface DocxTypedTexts extends Pick<TypedTexts<Place>, 'keep' | 'isWaiting'> {
  /** Letters that didn't get into the document come after those that wait at the same place. */
  keepLetters(at: WordPosition, letters: string): void
}

/** What was typed into a shared document, and has to wait until others pause. */
export function useDocxTypedTexts(
  controller: WordEditorController,
  client: () =>
    | {
        readonly ended: boolean
        canEdit(id: string): boolean
        /** Runs a change that comes while the person may be writing somewhere else. */
        readonly writeAside?: (change: () => void) => void
      }
    | undefined,
  onGone?: (typed: { readonly to: string }) => void,
): DocxTypedTexts {
  const sharing = () => (client()?.ended === false ? client() : undefined)
  const typed = useTypedTexts<Place>({
    onGone,
    // Most letters go straight into the document: what stands before these may be the same person's word.
    merge: ({ from, to }, now) => mergeTexts(from, to, now),
    sharing: () => sharing() && { isPreparing: false, tellRollbacks() {} },
    isTaken({ blockIds }) {
      const document = controller.getDocument()
      return blockIds.some((id) => findParagraph(document, id) && sharing()?.canEdit(id) === false)
    },
    textAt: ({ blockIds }) => stretchText(controller.getDocument(), blockIds),
    put(place, text) {
      const document = controller.getDocument()
      const commands = typingCommands(document, place, text)
      if (commands.length === 0) return ''
      const before = stretchText(document, place.blockIds) ?? ''
      const [paragraph] = beginnings(document, place)
      /** Whoever has typed on somewhere else stays there. */
      const kept = (position: WordPosition): WordPosition | undefined => {
        if (position.blockId !== paragraph?.blockId) return position
        const offset = placeBehind(position.offset, changesBetween(before, text))
        return fits(controller.getDocument(), position.blockId, offset) ? { ...position, offset } : undefined
      }
      const write = () => controller.collaboration.batchChanges(() => void controller.transact(commands), kept)
      const { writeAside = (run: () => void) => run() } = sharing() ?? {}
      try {
        writeAside(write)
      } catch (error) {
        // Others have come back meanwhile.
        if (error instanceof WordEditorError && error.code === 'PermissionDenied') return undefined
        throw error
      }
      return ''
    },
  })
  return {
    keep: typed.keep,
    isWaiting: typed.isWaiting,
    keepLetters({ blockId, offset }, letters) {
      const place = { blockIds: [blockId] }
      const from = typed.isWriting ? undefined : stretchText(controller.getDocument(), place.blockIds)
      if (from === undefined) return
      const waiting = typed.reclaim(place)
      const at = placeBehind(offset, changesBetween(from, waiting))
      typed.keep([{ place, from, to: waiting.slice(0, at) + letters + waiting.slice(at) }])
    },
  }
}

function fits(document: WordDocument, blockId: string, offset: number): boolean {
  const paragraph = findParagraph(document, blockId)
  return paragraph !== undefined && offset <= inlineLength(paragraph.children)
}
