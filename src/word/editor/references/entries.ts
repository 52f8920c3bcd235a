import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import { type DocxCommand, paragraphsOf, paragraphText, type WordPosition, type WordSelection } from '@/word/model'
import { loadIndexConcordance } from '@/word/session'
import type { DocxEditorController } from '../editor-context'

/** An entry of the index, at the place that it names. */
export interface IndexEntryDraft {
  readonly main: string
  readonly sub: string
  readonly shows: 'page' | 'crossReference' | 'pageRange'
  /** Instead of a page, such as "See ships". */
  readonly crossReference: string
  /** The bookmark whose pages count. */
  readonly bookmark: string
  readonly bold: boolean
  readonly italic: boolean
}

/** An entry of a table of contents that is no heading. */
export interface ContentsEntryDraft {
  readonly text: string
  /** "A" to "Z": tables collect those of their own letter. */
  readonly identifier: string
  readonly level: number
}

/** Hidden marks in the text that lists are made of. */
export interface DocxListEntries {
  readonly indexEntryOpen: Ref<boolean>
  readonly indexEntryDraft: ShallowRef<IndexEntryDraft>
  /** With the selected text. The dialogs stay open for the next entry. */
  openIndexEntry(): void
  /** At the selection, or at the first place in each paragraph that holds the same text. */
  markIndexEntry(everywhere?: boolean): void
  /** Marks what a file of terms names. */
  autoMarkIndex(file: File): Promise<void>

  readonly contentsEntryOpen: Ref<boolean>
  readonly contentsEntryDraft: ShallowRef<ContentsEntryDraft>
  openContentsEntry(): void
  markContentsEntry(): void
}

/** The right end inside of one paragraph; across paragraphs where the selecting ended. */
export const selectionEnd = ({ anchor, focus }: WordSelection): WordPosition =>
  anchor.blockId === focus.blockId && anchor.offset > focus.offset ? anchor : focus

/** Marks go in from the end, so that the places before stay where they are. */
const fromTheEnd = (marks: readonly DocxCommand<'field.insert'>[]) =>
  marks.toSorted((a, b) => b.at.offset - a.at.offset)

export function useDocxListEntries(editor: DocxEditorController): DocxListEntries {
  const { tr } = editor
  const indexEntryOpen = ref(false)
  const indexEntryDraft = shallowRef<IndexEntryDraft>({
    main: '',
    sub: '',
    shows: 'page',
    crossReference: tr('docx.index.see'),
    bookmark: '',
    bold: false,
    italic: false,
  })
  const contentsEntryOpen = ref(false)
  const contentsEntryDraft = shallowRef<ContentsEntryDraft>({ text: '', identifier: 'C', level: 1 })
  const selectedText = () => {
    const { selection } = editor.snapshot.value
    if (!selection || (selection.kind ?? 'text') !== 'text') return ''
    return editor.controller.getRangeText(selection).replace(/\s+/g, ' ').trim()
  }
  const textParagraphs = () =>
    paragraphsOf(editor.snapshot.value.document).filter(({ generatedList }) => !generatedList)

  return {
    indexEntryOpen,
    indexEntryDraft,
    openIndexEntry() {
      if (editor.readonlySurface.value) return
      indexEntryDraft.value = { ...indexEntryDraft.value, main: selectedText(), sub: '' }
      indexEntryOpen.value = true
    },
    markIndexEntry(everywhere = false) {
      const { selection } = editor.snapshot.value
      const { main, sub, shows, crossReference, bookmark, bold, italic } = indexEntryDraft.value
      if (!selection || !main.trim()) return
      const here = selectionEnd(selection)
      const mark = (at: WordPosition) => ({
        type: 'field.insert' as const,
        at,
        field: 'indexEntry',
        indexMain: main.trim(),
        ...(sub.trim() && { indexSub: sub.trim() }),
        ...(shows === 'crossReference' && crossReference.trim() && { indexCrossReference: crossReference.trim() }),
        ...(shows === 'pageRange' && bookmark && { indexPageRangeBookmark: bookmark }),
        ...(bold && { indexBoldPageNumber: true }),
        ...(italic && { indexItalicPageNumber: true }),
      })
      const text = selectedText()
      const others =
        everywhere && text
          ? textParagraphs().flatMap((paragraph) => {
              const at = paragraphText(paragraph).indexOf(text)
              return at < 0 || paragraph.id === here.blockId
                ? []
                : [{ blockId: paragraph.id, offset: at + text.length }]
            })
          : []
      editor.applyChanges([here, ...others].map(mark))
    },
    async autoMarkIndex(file) {
      const isCurrent = editor.captureDocumentOperation()
      try {
        const entries = await loadIndexConcordance(file)
        if (!isCurrent()) return
        if (entries.length === 0) return editor.showClipboardStatus(tr('docx.index.autoMarkEmpty'), 'warning')
        const marks = textParagraphs().flatMap((paragraph) => {
          const text = paragraphText(paragraph)
          const found = entries.flatMap(({ term, main, sub }) => {
            const at = text.indexOf(term)
            if (at < 0) return []
            const place = { blockId: paragraph.id, offset: at + term.length }
            return [
              {
                type: 'field.insert' as const,
                at: place,
                field: 'indexEntry',
                indexMain: main,
                ...(sub && { indexSub: sub }),
              },
            ]
          })
          return fromTheEnd(found)
        })
        if (marks.length === 0) return editor.showClipboardStatus(tr('docx.index.autoMarkNoMatches'), 'warning')
        if (editor.applyChanges(marks)) {
          editor.showClipboardStatus(tr('docx.index.autoMarked', { count: marks.length }))
        }
      } catch (error) {
        editor.reportFailure(error)
      }
    },

    contentsEntryOpen,
    contentsEntryDraft,
    openContentsEntry() {
      if (editor.readonlySurface.value) return
      contentsEntryDraft.value = { ...contentsEntryDraft.value, text: selectedText() }
      contentsEntryOpen.value = true
    },
    markContentsEntry() {
      const { selection } = editor.snapshot.value
      const { text, identifier, level } = contentsEntryDraft.value
      if (!selection || (selection.kind ?? 'text') !== 'text' || !text.trim()) return
      editor.applyChange({
        type: 'field.insert',
        at: selectionEnd(selection),
        field: 'tableEntry',
        entryText: text.trim(),
        entryLevel: level,
        entryIdentifier: identifier,
      })
    },
  }
}
