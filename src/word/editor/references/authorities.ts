/*
 * Marks legal citations with TA fields and inserts the tables that list them. A draft of long
 * text, short text and category is shared by the dialog and the search: opening the dialog or
 * finding a citation fills it, and `markAuthority` turns it into field insertions. Places are
 * compared as paragraph id and offset, both for marks that exist and for those about to be made.
 * Paragraphs of generated lists are neither searched nor marked.
 */
import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import {
  type DocxCommand,
  FieldSwitches,
  paragraphsOf,
  paragraphText,
  parseFieldInstruction,
  walkInlineNodes,
  inlineOffsetOf,
  type WordPosition,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { selectionEnd } from './entries'
import type { Leader } from './generated-lists'

/** A legal source as the text cites it. */
export interface AuthorityDraft {
  readonly long: string
  readonly short: string
  /** 1 to 16; the first seven have names, from cases to constitutional provisions. */
  readonly category: number
}

export interface AuthorityTableDraft {
  /** 0 for all. */
  readonly category: number
  /** Says "passim" where a source is cited on many pages. */
  readonly usePassim: boolean
  readonly keepFormatting: boolean
  readonly leader: Leader
}

/** Legal citations, and the tables that list them by category. */
export interface DocxAuthorities {
  readonly authorityDialogOpen: Ref<boolean>
  readonly authorityDraft: ShallowRef<AuthorityDraft>
  /** Full citations of the chosen category that the document has already. */
  readonly longCitations: ComputedRef<readonly string[]>
  /** With the selected text. */
  openAuthorityDialog(): void
  /** At the selection, or wherever the text cites the source. */
  markAuthority(everywhere: boolean): void
  /** Selects what looks like the next legal citation. Answers whether there is one. */
  findNextAuthority(): boolean

  readonly authorityTableOpen: Ref<boolean>
  readonly authorityTableDraft: ShallowRef<AuthorityTableDraft>
  insertAuthorities(): void
}

/**
 * Starts at 1 because 0 stands for all categories in a table draft.
 */
export const AUTHORITY_CATEGORIES: readonly number[] = Array.from({ length: 16 }, (_, index) => index + 1)

/** The ends of all places that hold one of the texts; no place counts twice. */
export function occurrenceEnds(text: string, wanted: readonly string[]): number[] {
  // Start and end of each accepted place, the end being exclusive.
  const taken: (readonly [number, number])[] = []
  // Empty texts have to go: `indexOf('')` never answers -1, so the loop below would not end.
  for (const one of wanted.filter(Boolean)) {
    for (let at = text.indexOf(one); at >= 0; at = text.indexOf(one, at + 1)) {
      const end = at + one.length
      // Earlier texts win over later ones that overlap them, so the longer citation should come
      // first. In "Smith v. Jones; Smith" with "Smith v. Jones" and "Smith", the first takes 0 to
      // 14, the "Smith" at 0 is refused and the one at 16 is added, which gives 14 and 21.
      if (!taken.some(([from, to]) => at < to && end > from)) taken.push([at, end])
    }
  }
  return taken.map(([, end]) => end).sort((a, b) => a - b)
}

/** "Baldwin v. Alberti, 58 Wn. 2d 243 (1961)", "In re Smith", "42 U.S.C. § 1983", "§ 12". */
const CITATION =
  /\p{Lu}[\p{L}.'’&-]*(?:\s+(?:of|the|and|&|\p{Lu}[\p{L}.'’&-]*))*\s+v(?:s)?\.\s+\p{Lu}[\p{L}.'’&-]*(?:[^;()\n]*\(\d{4}\))?|\bIn re\s+\p{Lu}[\p{L}'’-]+|\b\d+\s+\p{Lu}[\p{L}. ]*\d?[a-z]*\.?\s+§+\s*\d+[\w.-]*|§+\s*\d+[\w.-]*/u

export function useDocxAuthorities(editor: DocxEditorController): DocxAuthorities {
  const authorityDialogOpen = ref(false)
  const authorityDraft = shallowRef<AuthorityDraft>({ long: '', short: '', category: 1 })
  const authorityTableOpen = ref(false)
  const authorityTableDraft = shallowRef<AuthorityTableDraft>({
    category: 0,
    usePassim: true,
    keepFormatting: true,
    leader: 'dot',
  })

  const textParagraphs = () =>
    paragraphsOf(editor.snapshot.value.document).filter(({ generatedList }) => !generatedList)
  /** Citations that are marked already, by paragraph and offset. */
  function markedPlaces(): Set<string> {
    // The keys must be written just like `place` in `markAuthority`, or marks would be doubled.
    const places = new Set<string>()
    walkInlineNodes(editor.snapshot.value.document.blocks, (node, { id, children }) => {
      if (node.type !== 'field' || parseFieldInstruction(node.instruction).fieldType !== 'TA') return
      places.add(`${id} ${inlineOffsetOf(children, node.id)}`)
    })
    return places
  }
  // Replaces the whole draft, since a shallow ref doesn't notice a changed property. The category
  // stays as chosen.
  const fill = (text: string) => (authorityDraft.value = { ...authorityDraft.value, long: text, short: text })

  return {
    authorityDialogOpen,
    authorityDraft,
    longCitations: computed(() => {
      const found = new Set<string>()
      walkInlineNodes(editor.analyzedDocument.value.blocks, (node) => {
        const { fieldType, tokens } = parseFieldInstruction(node.type === 'field' ? node.instruction : undefined)
        if (fieldType !== 'TA') return
        const switches = new FieldSwitches(tokens)
        // Entries with only a short citation have no `l` switch and are passed over; one without a
        // `c` switch counts as category 1.
        const long = switches.argument('l')
        if (long && Number(switches.argument('c') ?? 1) === authorityDraft.value.category) found.add(long)
      })
      return [...found].sort((a, b) => a.localeCompare(b))
    }),
    openAuthorityDialog() {
      if (editor.readonlySurface.value) return
      const { selection } = editor.snapshot.value
      // A selection without a kind is a text selection.
      const isText = selection && (selection.kind ?? 'text') === 'text'
      fill(isText ? editor.controller.getRangeText(selection).replace(/\s+/g, ' ').trim() : '')
      authorityDialogOpen.value = true
    },
    markAuthority(everywhere) {
      const { selection } = editor.snapshot.value
      if (!selection) return
      const { long, short, category } = authorityDraft.value
      const longCitation = long.trim()
      // Marks elsewhere carry only the short citation, so when marking everywhere an empty one is
      // replaced by the long one.
      const shortCitation = short.trim() || (everywhere ? longCitation : '')
      const here = selectionEnd(selection)
      // Existing marks matter only when marking everywhere; a single mark is put in even where one
      // stands already.
      const marked = everywhere ? markedPlaces() : new Set<string>()
      // Answers one command, or none if the place is taken, and remembers the place so that a
      // later call skips it.
      const mark = (at: WordPosition, more: object): DocxCommand<'field.insert'>[] => {
        const place = `${at.blockId} ${at.offset}`
        if (marked.has(place)) return []
        marked.add(place)
        return [{ type: 'field.insert', at, field: 'authorityEntry', ...(shortCitation && { shortCitation }), ...more }]
      }
      // Runs before the others are collected, because this entry alone carries the long citation
      // and the category.
      const first = mark(here, { ...(longCitation && { longCitation }), category })
      const others = everywhere
        ? textParagraphs().flatMap((paragraph) =>
            occurrenceEnds(paragraphText(paragraph), [longCitation, shortCitation]).flatMap((offset) =>
              paragraph.id === here.blockId && offset === here.offset
                ? []
                : mark({ blockId: paragraph.id, offset }, {}),
            ),
          )
        : []
      // From the end, so that the places before stay where they are.
      const commands = [...first, ...others].sort((a, b) => b.at.offset - a.at.offset)
      // The order between paragraphs doesn't matter, as an offset counts within its own paragraph.
      // All marks go into a single call.
      if (commands.length) editor.applyChanges(commands)
    },
    findNextAuthority() {
      const from = editor.snapshot.value.selection?.focus
      const paragraphs = textParagraphs()
      // `findIndex` answers -1 without a selection or with the focus in a generated list; the
      // search then begins at the first paragraph. It doesn't wrap round: paragraphs before the
      // focus are left out.
      const first = Math.max(
        0,
        paragraphs.findIndex(({ id }) => id === from?.blockId),
      )
      for (const paragraph of paragraphs.slice(first)) {
        // Only the paragraph with the focus is searched from its offset, the later ones from their
        // beginning.
        const start = paragraph.id === from?.blockId ? from.offset : 0
        const found = CITATION.exec(paragraphText(paragraph).slice(start))
        if (!found) continue
        // The match counts from the cut, so the start is added back: a match at 5 in text cut at
        // 10 lies at 15.
        const at = start + found.index
        void editor.revealText(paragraph.id, at, at + found[0].length)
        fill(found[0].trim())
        return true
      }
      return false
    },

    authorityTableOpen,
    authorityTableDraft,
    insertAuthorities() {
      // The command calls the leader `tabLeader`; the other options keep their names.
      const { leader: tabLeader, ...options } = authorityTableDraft.value
      editor.insertGeneratedList((place) => ({ type: 'authorities.insert', ...place, ...options, tabLeader }))
      authorityTableOpen.value = false
    },
  }
}
