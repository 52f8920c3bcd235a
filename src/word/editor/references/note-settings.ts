/*
 * Backs the dialog for footnotes and endnotes and the commands that move between them. Opening
 * fills a draft from the section at the caret; saving turns it into one format command per
 * section, and inserting saves first and then adds the note. Converting, showing and going to
 * notes bypass the draft and work from the current document and caret. Places are compared by
 * paragraph index and offset.
 */
import type { TextIn } from '@/ui/base'
import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import {
  type DocxCommand,
  formatListNumber,
  inlineOffsetOf,
  NOTE_NUMBER_FORMATS,
  type NoteKind,
  type NoteSettings,
  noteSettings,
  paragraphsOf,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { collectNoteReferences, type NoteReference } from './notes'

/** What the dialog for footnotes and endnotes shows. */
export interface NoteDraft {
  readonly kind: NoteKind
  readonly position: string
  readonly format: string
  /** As typed. */
  readonly start: string
  readonly restart: NonNullable<NoteSettings['numberingRestart']>
  /**
   * Saving then writes to all sections instead of the active one.
   */
  readonly wholeDocument: boolean
  /** Stands in the place of the number of a note that the dialog inserts. */
  readonly customMark: string
}

export type NoteConversion = 'footnotesToEndnotes' | 'endnotesToFootnotes' | 'swap'

/** Where notes stand and how they are numbered. */
export interface DocxNoteSettings {
  readonly noteDialogOpen: Ref<boolean>
  readonly noteDraft: ShallowRef<NoteDraft>
  /** Shows the settings of the section at the caret. */
  openNoteDialog(kind?: NoteKind): void
  saveNoteSettings(): void
  /** With the settings that the dialog shows. */
  insertNoteFromDialog(): void
  convertNotes(conversion: NoteConversion): void
  /** The caret goes to the reference of the next note, and from the last one to the first. */
  goToNote(kind: NoteKind, direction: 'next' | 'previous'): void
  /** Opens the note whose reference stands at the caret, else the list of notes. */
  showNotes(): void
}

export const NOTE_POSITIONS: Readonly<Record<NoteKind, readonly TextIn<'docx.notes'>[]>> = {
  footnote: ['pageBottom', 'beneathText'],
  endnote: ['sectEnd', 'docEnd'],
}
/**
 * The label shows the first three numbers in the format itself, so it needs no translation.
 */
export const NOTE_FORMATS = NOTE_NUMBER_FORMATS.map((value) => ({
  value,
  label: `${[1, 2, 3].map((number) => formatListNumber(number, value)).join(', ')}, …`,
}))

/**
 * Accepts whole numbers from 1 to 99999, with blanks around them: " 12 " passes, "0" and "007"
 * don't. saveNoteSettings converts the text without running this test, so it has to be asked
 * beforehand.
 */
export const isNoteStart = (text: string) => /^[1-9]\d{0,4}$/.test(text.trim())

export function useDocxNoteSettings(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'activeSection'
    | 'insertNote'
    | 'saveNoteSettings'
    | 'openNote'
    | 'openDock'
    | 'readonlySurface'
    | 'applyChanges'
    | 'dispatchConfirmingUnmarked'
    | 'setEditorSelection'
    | 'revealInlineObject'
    | 'focusDocument'
  >,
): DocxNoteSettings {
  // A function rather than a constant, so that each call sees the current snapshot, also after
  // changes were applied.
  const document = () => editor.snapshot.value.document
  const noteDialogOpen = ref(false)
  const draftOf = (kind: NoteKind, wholeDocument: boolean): NoteDraft => {
    const settings = noteSettings(document(), editor.activeSection.value, kind)
    return {
      kind,
      position: settings.position,
      format: settings.numberingFormat,
      start: String(settings.numberingStart),
      // Endnotes don't stand on the pages that they belong to.
      restart:
        kind === 'endnote' && settings.numberingRestart === 'eachPage' ? 'continuous' : settings.numberingRestart,
      wholeDocument,
      customMark: '',
    }
  }
  // Only placeholders until openNoteDialog puts in the real settings.
  const noteDraft = shallowRef<NoteDraft>({
    kind: 'footnote',
    position: 'pageBottom',
    format: 'decimal',
    start: '1',
    restart: 'continuous',
    wholeDocument: false,
    customMark: '',
  })

  /** Compares places in reading order. */
  function placeOf(): (reference: { readonly blockId: string; readonly offset: number }) => number {
    // Indexes the paragraphs once per call, so a ranking function must not be kept across document
    // changes.
    const order = new Map(paragraphsOf(document()).map(({ id }, index) => [id, index]))
    // The offset becomes a fraction below 1, so the paragraph decides first: offset 12 in
    // paragraph 3 ranks as 3.000000012, before anything in paragraph 4. An unknown block ranks
    // like the first paragraph.
    return ({ blockId, offset }) => (order.get(blockId) ?? 0) + offset / 1e9
  }
  const offsetOf = ({ blockId, nodeId }: NoteReference) => {
    const paragraph = paragraphsOf(document()).find(({ id }) => id === blockId)
    return paragraph ? (inlineOffsetOf(paragraph.children, nodeId) ?? 0) : 0
  }

  return {
    noteDialogOpen,
    noteDraft,
    openNoteDialog(kind = 'footnote') {
      if (editor.readonlySurface.value) return
      // Whoever asks for the other kind while it is open keeps what was chosen.
      noteDraft.value = draftOf(kind, noteDialogOpen.value && noteDraft.value.wholeDocument)
      noteDialogOpen.value = true
    },
    saveNoteSettings() {
      const { kind, position, format, start, restart, wholeDocument } = noteDraft.value
      const settings: NoteSettings = {
        position,
        numberingFormat: format,
        numberingStart: Number(start),
        numberingRestart: restart,
      }
      const active = editor.activeSection.value
      // Without an active section the settings go to all sections, whatever the draft says.
      const sections = wholeDocument || !active ? document().sections : [active]
      editor.applyChanges(
        sections.map(({ id: sectionId }): DocxCommand => ({
          type: 'section.format',
          sectionId,
          format: kind === 'footnote' ? { footnoteSettings: settings } : { endnoteSettings: settings },
        })),
      )
      noteDialogOpen.value = false
    },
    insertNoteFromDialog() {
      const { kind, customMark } = noteDraft.value
      // The settings are saved before the note is put in. This calls the editor's method, not the
      // one above directly.
      editor.saveNoteSettings()
      // A blank mark is passed as undefined, not as an empty string.
      editor.insertNote(kind, customMark.trim() || undefined)
    },
    convertNotes(conversion) {
      const { footnotes, endnotes } = document()
      const convert = (notes: readonly { readonly id: string }[], to: NoteKind) =>
        notes.map(({ id: noteId }): DocxCommand => ({ type: 'note.convert', noteId, to }))
      // Each line leaves out only the opposite conversion, so a swap passes both. Both lists were
      // read before any command runs, so no note is turned back: 2 footnotes and 1 endnote give 3
      // commands.
      const commands = [
        ...(conversion === 'endnotesToFootnotes' ? [] : convert(footnotes, 'endnote')),
        ...(conversion === 'footnotesToEndnotes' ? [] : convert(endnotes, 'footnote')),
      ]
      // The result isn't awaited, so the dialog closes at once.
      if (commands.length) void editor.dispatchConfirmingUnmarked(commands)
      noteDialogOpen.value = false
    },
    showNotes() {
      const caret = editor.snapshot.value.selection?.focus
      // A reference at offset 4 has its middle at 4.5, so carets at 4 and 5 touch it (distance
      // 0.5) while 3 and 6 don't (1.5). Where a caret touches one of each kind, the footnote wins,
      // since its kind is searched first.
      const here = (['footnote', 'endnote'] as const).flatMap((kind) =>
        collectNoteReferences(document(), kind)
          .filter((one) => one.blockId === caret?.blockId && Math.abs(offsetOf(one) + 0.5 - caret.offset) < 1)
          .map(({ noteId }) => ({ kind, id: noteId })),
      )
      // On a read-only surface the list of notes opens even if the caret is at a reference.
      if (here[0] && !editor.readonlySurface.value) editor.openNote.value = here[0]
      else editor.openDock('notes')
    },
    goToNote(kind, direction) {
      // The searches below take the first or last match, so they rely on references coming in
      // reading order.
      const references = collectNoteReferences(document(), kind).map((one) => ({ ...one, offset: offsetOf(one) }))
      if (!references.length) return
      const rank = placeOf()
      const caret = editor.snapshot.value.selection?.focus
      // No place ranks below 0, so without a caret "next" finds the first note, and "previous"
      // finds none and wraps to the last.
      const here = caret ? rank(caret) : -1
      // The comparisons are strict because the caret is put exactly at a reference: otherwise a
      // repeated call would stay on the same note.
      const next =
        direction === 'next'
          ? (references.find((one) => rank(one) > here) ?? references[0]!)
          : (references.findLast((one) => rank(one) < here) ?? references.at(-1)!)
      // Anchor and focus share this place, which leaves a bare caret just before the reference.
      const place = { blockId: next.blockId, offset: next.offset }
      editor.setEditorSelection({ anchor: place, focus: place })
      void editor.revealInlineObject(next.nodeId, next.blockId)
      editor.focusDocument()
    },
  }
}
