/*
 * Makes, edits and follows references to headings, captions, notes, numbered paragraphs and
 * bookmarks. Everything turns on one draft: opening the dialog fills it from an existing field or
 * from the choices made last, and inserting reads it back and looks its target up again. The list
 * of targets comes from the analyzed document, while fields and the selection are read from the
 * current snapshot. Inserting then takes one of three ways: it edits the field that was opened,
 * writes a finished field into an open note, or sends a command for the place of the selection.
 */
import { textWith } from '@/text/search'
import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import {
  boxedCaptionHost,
  collectReferenceTargets,
  type FieldNode,
  fieldOfRun,
  FieldResults,
  findInlineNode,
  findParagraph,
  paragraphsOf,
  parseFieldInstruction,
  referenceCode,
  type ReferenceOptions,
  type ReferenceTarget,
  referredWords,
  resolveReferenceSource,
  resultWithBookmark,
  textReplacement,
} from '@/word/model'
import type { TextRegion } from '@/word/regions'
import { pageNumberLabels } from '@/word/canvas'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'

type InsertAs = ReferenceOptions['insertAs']

export interface CrossReferenceDraft {
  /** "heading", "bookmark" and so on, or "caption:" with a label. */
  readonly type: string
  /**
   * Holds the `id` of a target, not its `targetId`, which goes into the command. It is empty while
   * nothing is chosen.
   */
  readonly targetId: string
  readonly insertAs: InsertAs
  /** Says "above" or "below" behind it. */
  readonly includePosition: boolean
  readonly hyperlink: boolean
  readonly preserveFormatting: boolean
  readonly search: string
}

/** Texts that name another place of the document. */
export interface DocxCrossReferences {
  readonly crossReferenceOpen: Ref<boolean>
  readonly crossReferenceDraft: ShallowRef<CrossReferenceDraft>
  /** Nothing for a new one. */
  readonly editedReferenceId: Ref<string | undefined>
  /**
   * The values have the same form as the type in the draft, so a caption label "Figure" stands as
   * "caption:Figure".
   */
  readonly crossReferenceTypes: ComputedRef<readonly { readonly value: string; readonly label: string }[]>
  /** Those of the chosen type that hold the searched text. */
  readonly crossReferenceTargets: ComputedRef<readonly ReferenceTarget[]>
  openCrossReferenceDialog(fieldId?: string): void
  insertCrossReference(): void
  goToReferenceSource(fieldId: string): void
}

/**
 * The choices that give the number of a paragraph. Several types of target offer them, and a
 * position may stand behind each of them.
 */
const PLACES: readonly InsertAs[] = ['paragraphNumber', 'paragraphNumberNoContext', 'paragraphNumberFullContext']

/** What can stand in the text for each type of target. */
export const INSERT_AS: Readonly<Record<string, readonly InsertAs[]>> = {
  footnote: ['noteNumber', 'pageNumber', 'aboveBelow', 'noteNumberFormatted'],
  endnote: ['noteNumber', 'pageNumber', 'aboveBelow', 'noteNumberFormatted'],
  caption: ['entireCaption', 'labelAndNumber', 'captionText', 'pageNumber', 'aboveBelow'],
  heading: ['text', 'pageNumber', ...PLACES, 'aboveBelow'],
  numberedItem: ['pageNumber', ...PLACES, 'text', 'aboveBelow'],
  bookmark: ['text', 'pageNumber', ...PLACES, 'aboveBelow'],
}

/** Numbers alone don't tell where to look. */
export const canIncludePosition = (insertAs: InsertAs): boolean =>
  insertAs === 'pageNumber' || insertAs.startsWith('noteNumber') || PLACES.includes(insertAs)

/** Programs make up names for what references lead to. */
const isHidden = ({ bookmarkName }: ReferenceTarget) => bookmarkName?.startsWith('_') ?? false

/**
 * "caption:Figure" gives "caption", and a type without a colon comes back whole. Splitting yields
 * at least one part, so the assertion holds.
 */
const kindOf = (type: string) => type.split(':')[0]!
/** Who refers to a clause names it; else the first choice. */
const firstOf = (kind: string): InsertAs => (kind === 'numberedItem' ? 'paragraphNumber' : INSERT_AS[kind]![0]!)
/** What references of this type show at first. Captions share their choices, whatever their label: the last one holds. */
export const shownFirst = (type: string, last: Pick<CrossReferenceDraft, 'type' | 'insertAs'>): InsertAs =>
  kindOf(type) === kindOf(last.type) ? last.insertAs : firstOf(kindOf(type))
/**
 * Must build the same strings as the list of types, since targets are filtered by comparing the
 * two for equality.
 */
const typeOf = (target: ReferenceTarget) =>
  target.type === 'caption' ? `caption:${target.captionLabel ?? ''}` : target.type

export function useDocxCrossReferences(editor: DocxEditorController): DocxCrossReferences {
  const { tr } = editor
  const crossReferenceOpen = ref(false)
  const editedReferenceId = ref<string>()
  const crossReferenceDraft = shallowRef<CrossReferenceDraft>({
    type: 'heading',
    targetId: '',
    insertAs: 'text',
    includePosition: false,
    hyperlink: true,
    preserveFormatting: false,
    search: '',
  })
  // The draft is replaced as a whole, because a shallow ref doesn't notice changes inside of its
  // value.
  const set = (change: Partial<CrossReferenceDraft>) =>
    (crossReferenceDraft.value = { ...crossReferenceDraft.value, ...change })
  const targets = computed(() => collectReferenceTargets(editor.analyzedDocument.value))
  const fieldOf = (id: string): FieldNode | undefined => {
    const node = findInlineNode(editor.snapshot.value.document, id)?.node
    return node?.type === 'field' ? node : undefined
  }
  const sourceOf = (field: FieldNode) => resolveReferenceSource(editor.snapshot.value.document, field)

  /** The number of the page on which a paragraph begins. */
  function pageOf(blockId: string): string | undefined {
    // Before the first layout there are no pages, and the answer is undefined.
    const { pages, document } = editor.laidOutDocument.value ?? {}
    const page = pages?.find((one) => paragraphsOf(one).some(({ id }) => id === blockId))
    return page && pageNumberLabels(pages!, document!.sections).get(page.index)
  }
  /** A note is typed in apart from the document, where the words stand that the reference leads to. */
  function insertIntoNote(region: TextRegion, noteId: string, reference: ReferenceOptions, target: ReferenceTarget) {
    const { document } = editor.snapshot.value
    const { document: note, selection } = region.snapshot.value ?? {}
    // A bookmark brings its own name. For other targets the words are looked up, and they may have
    // no bookmark yet.
    const words = reference.targetType === 'bookmark' ? undefined : referredWords(document, reference)
    const known = words ? words.bookmark : target.bookmarkName
    // Past this line, an unknown name means that words were found, which the assertions on `words`
    // below rely on.
    if (!note || !selection || (!words && known === undefined)) return
    // A new name has nine digits, from 100000000 to 999999999. Its leading underscore keeps it out
    // of the offered targets.
    const name = known ?? `_Ref${100_000_000 + Math.floor(Math.random() * 900_000_000)}`
    const instruction = referenceCode(name, reference)
    const field = fieldOfRun({ instruction }, noteId, [])
    // A new bookmark isn't in the document yet, so the result is worked out from the range that it
    // will cover.
    const result =
      known === undefined
        ? resultWithBookmark(document, field, name, words!.range)
        : new FieldResults(document).of(field)?.text
    // Without a result the page of the target is shown, and "1" as long as no layout knows that
    // page.
    const text = result ?? pageOf(target.blockId) ?? '1'
    const { commands, at } = isCollapsed(selection)
      ? { commands: [], at: selection.focus }
      : textReplacement(note, selection)
    const run = { text, format: region.typingFormat.value, field: { instruction } }
    region.write([...commands, { type: 'text.insertRich', at, paragraphs: [{ runs: [run] }] }])
    region.handOver()
    if (known !== undefined) return
    const mark = { type: 'bookmark.add', range: words!.range, name } as const
    // The bookmark belongs to the main document, not to the note, so it is a change of its own. It
    // continues the step, so that one undo covers both.
    editor.applyChanges([mark], { source: 'system', continuesStep: true, untracked: true })
  }

  return {
    crossReferenceOpen,
    crossReferenceDraft,
    editedReferenceId,
    crossReferenceTypes: computed(() => [
      ...(['numberedItem', 'heading', 'bookmark', 'footnote', 'endnote'] as const).map((value) => ({
        value,
        label: tr(`docx.crossReference.${value}`),
      })),
      ...editor.captionLabels.value.map((label) => ({ value: `caption:${label}`, label })),
    ]),
    crossReferenceTargets: computed(() => {
      const { type, search, targetId } = crossReferenceDraft.value
      // The test is made once for all targets. It looks at the label and the bookmark name
      // together.
      const isFound = textWith(search)
      return targets.value.filter(
        (target) =>
          typeOf(target) === type &&
          // An edited reference may lead to one all the same.
          (!isHidden(target) || target.id === targetId) &&
          isFound(`${target.label} ${target.bookmarkName ?? ''}`),
      )
    }),
    openCrossReferenceDialog(fieldId) {
      if (editor.readonlySurface.value || editor.props.references === false) return
      const field = fieldId === undefined ? undefined : fieldOf(fieldId)
      const { document, selection } = editor.snapshot.value
      const isInNote = editor.openNote.value && editor.textRegion.value
      // A new reference needs a place: an open note, or a caret in a paragraph that the document
      // still has. Editing needs none, as the field is its own place.
      if (!field && !isInNote && !(selection && findParagraph(document, selection.focus.blockId))) return
      if (field) {
        const { source, insertAs, includePosition } = sourceOf(field)
        const { hyperlink, preserveFormatting } = parseFieldInstruction(field.instruction)
        // When the source is gone, the dialog shows bookmarks with nothing chosen.
        const type = source ? typeOf(source) : 'bookmark'
        set({ type, targetId: source?.id ?? '', insertAs, includePosition, hyperlink, preserveFormatting, search: '' })
      } else {
        const last = crossReferenceDraft.value
        const { type } = last
        const offered = targets.value.filter((target) => !isHidden(target))
        const first = offered.find((target) => typeOf(target) === type) ?? offered[0]
        const next = first ? typeOf(first) : type
        // The last type stays if the document has such targets. If it was "heading" and there are
        // just footnotes, the type becomes "footnote" and shows "noteNumber", the first choice for
        // it. From one caption label to another, the choice is kept.
        set({
          targetId: '',
          search: '',
          ...(next !== type && { type: next, insertAs: shownFirst(next, last), includePosition: false }),
        })
      }
      // Decides later whether inserting edits a field or makes a new one, so it is also reset for
      // new ones.
      editedReferenceId.value = field?.id
      crossReferenceOpen.value = true
    },
    insertCrossReference() {
      const { document, selection } = editor.snapshot.value
      const { targetId, insertAs, includePosition, hyperlink, preserveFormatting } = crossReferenceDraft.value
      const target = targets.value.find(({ id }) => id === targetId)
      // The target may have left the document since it was chosen. Then nothing changes and the
      // dialog stays open.
      if (!target) return
      // The draft may still ask for a position after another choice was made: with "text" it is
      // dropped here, with "pageNumber" it stays.
      const reference = {
        targetType: target.targetType,
        targetId: target.targetId,
        insertAs,
        includePosition: includePosition && canIncludePosition(insertAs),
        hyperlink,
        preserveFormatting,
      }
      const { value: fieldId } = editedReferenceId
      const [note, region] = [editor.openNote.value, editor.textRegion.value]
      // Editing comes first, so that an open note doesn't turn it into a second reference.
      if (fieldId !== undefined) editor.applyChange({ type: 'reference.edit', fieldId, ...reference })
      else if (note && region) insertIntoNote(region, note.id, reference, target)
      else if (selection) {
        // It comes in the place of words that are selected.
        const isText = (selection.kind ?? 'text') === 'text' && !isCollapsed(selection)
        // Selections of another kind than text aren't replaced: the reference goes to their focus.
        const { commands, at } = isText ? textReplacement(document, selection) : { commands: [], at: selection.focus }
        editor.applyChanges([...commands, { type: 'reference.insert', at, ...reference }])
      }
      crossReferenceOpen.value = false
      editor.focusDocument()
    },
    goToReferenceSource(fieldId) {
      const field = fieldOf(fieldId)
      const source = field && sourceOf(field).source
      // A named bookmark is revealed by its name. Other sources get the caret at their start, and
      // without a field or source a warning is shown.
      if (source?.bookmarkName) void editor.revealNavigationBookmark(source.bookmarkName)
      else if (source) {
        // For a caption in a box, the caret goes to the block that holds the box.
        const blockId = boxedCaptionHost(editor.snapshot.value.document, source.blockId)?.id ?? source.blockId
        const place = { blockId, offset: 0 }
        editor.setEditorSelection({ anchor: place, focus: place })
        void editor.revealBlock(blockId)
      } else editor.showClipboardStatus(tr('docx.references.missingTarget'), 'warning')
    },
  }
}
