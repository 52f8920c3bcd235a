import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import { type DocxCommand, paragraphsOf, paragraphText, type WordPosition } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

/** A legal source as the text cites it. */
export interface AuthorityDraft {
  readonly long: string
  readonly short: string
  /** 1 to 7, from cases to constitutional provisions. */
  readonly category: number
}

/** Legal citations, and the tables that list them by category. */
export interface DocxAuthorities {
  readonly authorityDialogOpen: Ref<boolean>
  readonly authorityDraft: ShallowRef<AuthorityDraft>
  /** With the selected text. */
  openAuthorityDialog(): void
  /** At the selection, or wherever the text cites the source. The dialog stays open for the next one. */
  markAuthority(everywhere: boolean): void
  insertAuthorities(): void
}

export const AUTHORITY_CATEGORIES = [1, 2, 3, 4, 5, 6, 7] as const

/** The ends of all places that hold one of the texts; no place counts twice. */
export function occurrenceEnds(text: string, wanted: readonly string[]): number[] {
  const taken: (readonly [number, number])[] = []
  for (const one of wanted.filter(Boolean)) {
    for (let at = text.indexOf(one); at >= 0; at = text.indexOf(one, at + 1)) {
      const end = at + one.length
      if (!taken.some(([from, to]) => at < to && end > from)) taken.push([at, end])
    }
  }
  return taken.map(([, end]) => end).sort((a, b) => a - b)
}

export function useDocxAuthorities(
  editor: Pick<DocxEditorController, 'snapshot' | 'dispatchLegacyCommands' | 'insertGeneratedList'>,
): DocxAuthorities {
  const authorityDialogOpen = ref(false)
  const authorityDraft = shallowRef<AuthorityDraft>({ long: '', short: '', category: 1 })
  return {
    authorityDialogOpen,
    authorityDraft,
    openAuthorityDialog() {
      const { document, selection } = editor.snapshot.value
      const { anchor, focus } = selection ?? {}
      const paragraph = paragraphsOf(document).find(({ id }) => id === anchor?.blockId)
      const isOne = paragraph && anchor && focus && anchor.blockId === focus.blockId
      const [from = 0, to = 0] = isOne ? [anchor.offset, focus.offset].sort((a, b) => a - b) : []
      const text = isOne ? paragraphText(paragraph).slice(from, to).replace(/\s+/g, ' ').trim() : ''
      authorityDraft.value = { ...authorityDraft.value, long: text, short: text }
      authorityDialogOpen.value = true
    },
    markAuthority(everywhere) {
      const { document, selection } = editor.snapshot.value
      if (!selection) return
      const { long, short, category } = authorityDraft.value
      const longCitation = long.trim()
      const shortCitation = short.trim() || longCitation
      const { anchor, focus } = selection
      const here = anchor.blockId === focus.blockId && anchor.offset > focus.offset ? anchor : focus
      const mark = (at: WordPosition, more: object): DocxCommand => ({
        type: 'field.insert',
        at,
        field: 'authorityEntry',
        shortCitation,
        ...more,
      })
      const others = everywhere
        ? paragraphsOf(document)
            .filter(({ generatedList }) => !generatedList)
            .flatMap((paragraph) =>
              occurrenceEnds(paragraphText(paragraph), [longCitation, shortCitation])
                .filter((offset) => paragraph.id !== here.blockId || offset !== here.offset)
                .map((offset) => mark({ blockId: paragraph.id, offset }, {})),
            )
        : []
      const first = mark(here, { ...(longCitation && { longCitation }), category })
      // From the end, so that the places before stay where they are.
      editor.dispatchLegacyCommands([first, ...others].sort((a, b) => offsetOf(b) - offsetOf(a)))
    },
    insertAuthorities() {
      editor.insertGeneratedList((place) => ({
        type: 'authorities.insert',
        ...place,
        category: 0,
        usePassim: true,
        keepFormatting: true,
        tabLeader: 'dot',
      }))
    },
  }
}

const offsetOf = (command: DocxCommand) => (command.type === 'field.insert' ? command.at.offset : 0)
