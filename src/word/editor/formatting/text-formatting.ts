import { onScopeDispose, ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import {
  chosenFont,
  type DocxCommand,
  findParagraph,
  inlineLength,
  type ParagraphBlock,
  paragraphsOf,
  type Patch,
  selectionFormat,
  type TextFormat,
  type WordSelection,
  withTypingChange,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { type SelectionFormat, selectionParagraphs, tableSelectionParagraphs } from './paragraph-formatting'

export type TextPatch = Patch<TextFormat>

export interface TextFormatting {
  /** For text that is typed next at the caret. */
  readonly typingTextFormat: ShallowRef<TextPatch>
  /** Waits for the text that gets the copied format. */
  readonly isPainterArmed: Readonly<Ref<boolean>>
  /** At a caret it waits for what is typed. */
  applyTextFormat(format: TextPatch): void
  clearTextFormatting(): void
  selectCase(transform: 'upper' | 'lower' | 'title' | 'toggle'): void
  /** "clear-formatting" for plain text in the normal style. */
  selectParagraphStyle(styleId: string): void
  /** Takes the format of the selection for the text that is selected next, or lets it go again. */
  /** With `isKept` it paints until Escape. */
  armFormatPainter(isKept?: boolean): void
}

const PAINTED_TEXT = [
  'fontFamily',
  'fontSlots',
  'fontSizePt',
  'bold',
  'italic',
  'underline',
  'strikethrough',
  'doubleStrikethrough',
  'superscript',
  'subscript',
  'color',
  'highlight',
  'language',
] as const
const PAINTED_PARAGRAPH = [
  'alignment',
  'leftIndentPt',
  'rightIndentPt',
  'firstLineIndentPt',
  'spaceBeforePt',
  'spaceAfterPt',
  'lineSpacing',
  'lineHeightRule',
  'styleId',
  'keepWithNext',
  'keepLinesTogether',
  'pageBreakBefore',
  'borderPreset',
  'shading',
  'tabStops',
] as const

/** Those of the keys that the record defines. */
export function pickDefined<Source extends object>(source: Source, keys: readonly (keyof Source)[]): Partial<Source> {
  const picked: Partial<Source> = {}
  for (const key of keys) if (source[key] !== undefined && source[key] !== null) picked[key] = source[key]
  return picked
}

export const isCollapsed = ({ anchor, focus }: WordSelection) =>
  anchor.blockId === focus.blockId && anchor.offset === focus.offset

export const wholeParagraph = (paragraph: ParagraphBlock): WordSelection => ({
  anchor: { blockId: paragraph.id, offset: 0 },
  focus: { blockId: paragraph.id, offset: inlineLength(paragraph.children) },
})

const keyOf = ({ anchor, focus }: WordSelection) =>
  `${anchor.blockId}:${anchor.offset}-${focus.blockId}:${focus.offset}`

export function useDocxTextFormatting(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'selectionFormat'
    | 'styles'
    | 'applyChange'
    | 'applyChanges'
    | 'applyParagraphFormat'
    | 'applyParagraphStyle'
    | 'selectedParagraphIds'
    | 'textRegion'
    | 'formatShapeTexts'
  >,
): TextFormatting {
  const typingTextFormat = shallowRef<TextPatch>({})
  const painted = shallowRef<{
    readonly format: Patch<SelectionFormat>
    readonly list: { readonly listId: string; readonly level?: number } | undefined
    /** Selected when it was taken or used last. */
    readonly sourceKey: string
    readonly isKept: boolean
  }>()
  const isPainterArmed = ref(false)
  const disarm = () => {
    painted.value = undefined
    isPainterArmed.value = false
    removeEventListener('pointerup', paintSoon, true)
    removeEventListener('keyup', paintSoon, true)
  }
  onScopeDispose(disarm)

  /** The selection's format. Where it is mixed, the first letter decides, and what that lacks is taken away elsewhere too. */
  function copiedFormat(selection: WordSelection): Patch<SelectionFormat> {
    const format = editor.selectionFormat.value
    if ((selection.kind ?? 'text') !== 'text') return format
    const { anchor, focus } = selection
    const isForward =
      anchor.blockId === focus.blockId
        ? anchor.offset < focus.offset
        : anchor.blockId === selectionParagraphs(editor.snapshot.value.document, selection)[0]?.id
    const start = isForward ? anchor : focus
    const first = selectionFormat(editor.snapshot.value.document, {
      anchor: start,
      focus: { ...start, offset: start.offset + 1 },
    })
    const text = Object.fromEntries(PAINTED_TEXT.map((key) => [key, format[key] ?? first[key] ?? null]))
    return { ...format, ...text }
  }

  /** The list of the selected text's first paragraph, if it isn't that of its style. */
  function copiedList({ kind }: WordSelection) {
    const [first] = kind === 'object' ? [] : editor.selectedParagraphIds()
    const { listId, listLevel: level } = findParagraph(editor.snapshot.value.document, first ?? '') ?? {}
    return listId === undefined ? undefined : { listId, ...(level !== undefined && { level }) }
  }

  function paint() {
    const { selection } = editor.snapshot.value
    const { value: source } = painted
    if (
      !source ||
      !selection ||
      selection.kind === 'object' ||
      isCollapsed(selection) ||
      keyOf(selection) === source.sourceKey
    )
      return
    if (source.isKept) painted.value = { ...source, sourceKey: keyOf(selection) }
    else disarm()
    const text = Object.fromEntries(
      PAINTED_TEXT.filter((key) => source.format[key] !== undefined).map((key) => [key, source.format[key]]),
    ) as TextPatch
    const { styleId, ...look } = pickDefined(source.format, PAINTED_PARAGRAPH)
    const blockIds = editor.selectedParagraphIds()
    // A picture has neither.
    const changes: DocxCommand[] = []
    if (Object.keys(text).length > 0) changes.push({ type: 'text.format', range: selection, format: text })
    if (styleId !== undefined) changes.push({ type: 'paragraph.format', blockIds, format: { styleId } })
    // Between the two: a style ends the list that was there, and a list has indents that the copied ones may change.
    if (source.list) changes.push({ type: 'paragraph.list', blockIds, action: 'apply', ...source.list })
    if (Object.keys(look).length > 0) changes.push({ type: 'paragraph.format', blockIds, format: look })
    if (changes.length > 0) editor.applyChanges(changes, { source: 'user' })
  }
  /** The text is selected as a whole once the button, or the key that extends a selection, is let go. */
  function paintSoon(event: Event) {
    if (!(event instanceof KeyboardEvent) || event.key === 'Shift') setTimeout(paint)
    else if (event.key === 'Escape') disarm()
  }

  /** One command, and so one tracked change, for selected cells that follow one another. They stay selected. */
  function forCells(selection: WordSelection, make: (range: WordSelection) => DocxCommand) {
    const { document } = editor.snapshot.value
    const selected = new Set(tableSelectionParagraphs(document, selection).map(({ id }) => id))
    const ranges: WordSelection[] = []
    let isOpen = false
    for (const paragraph of paragraphsOf(document)) {
      const isSelected = selected.has(paragraph.id)
      const range = wholeParagraph(paragraph)
      if (isSelected && isOpen) ranges.push({ ...ranges.pop()!, focus: range.focus })
      else if (isSelected) ranges.push(range)
      isOpen = isSelected
    }
    if (ranges.length > 0) editor.applyChanges([...ranges.map(make), { type: 'selection.set', selection }])
  }

  /** Makes a change in each paragraph that was chosen for its style. False when none were. */
  function forChosen(make: (range: WordSelection) => DocxCommand): boolean {
    const { document } = editor.snapshot.value
    const chosen = editor.styles.state.styleSelectionBlockIds.value
    const paragraphs = chosen.flatMap((id) => findParagraph(document, id) ?? [])
    if (paragraphs.length > 0) editor.applyChanges(paragraphs.map((one) => make(wholeParagraph(one))))
    return chosen.length > 0
  }

  function applyTextFormat(change: TextPatch) {
    const isFont = typeof change.fontFamily === 'string' && !change.fontSlots
    const format = isFont ? { ...change, ...chosenFont(change.fontFamily!) } : change
    const { selection } = editor.snapshot.value
    if (forChosen((range) => ({ type: 'text.format', range, format }))) return
    if (!selection) return
    if (selection.kind === 'object') editor.formatShapeTexts(format)
    else if (selection.kind === 'table') forCells(selection, (range) => ({ type: 'text.format', range, format }))
    else if (isCollapsed(selection)) {
      const region = editor.textRegion.value
      const typing = region?.typingFormat ?? typingTextFormat
      const place = region?.snapshot.value ?? editor.snapshot.value
      typing.value = withTypingChange(typing.value, format, selectionFormat(place.document, place.selection))
    } else {
      typingTextFormat.value = {}
      editor.applyChange({ type: 'text.format', range: selection, format })
    }
  }

  function clearTextFormatting() {
    const { selection } = editor.snapshot.value
    typingTextFormat.value = {}
    const clear = (range: WordSelection): DocxCommand => ({ type: 'text.clearFormatting', range })
    if (forChosen(clear)) return
    if (selection?.kind === 'table') forCells(selection, clear)
    else if (selection) editor.applyChange(clear(selection))
  }

  return {
    typingTextFormat,
    isPainterArmed,
    applyTextFormat,
    clearTextFormatting,
    selectCase(transform) {
      const { selection } = editor.snapshot.value
      if (selection && selection.kind !== 'object' && !isCollapsed(selection)) {
        editor.applyChange({ type: 'text.transformCase', range: selection, transform })
      }
    },
    selectParagraphStyle(styleId) {
      if (styleId !== 'clear-formatting') return editor.applyParagraphStyle(styleId)
      const { selection } = editor.snapshot.value
      if (selection && (selection.kind ?? 'text') === 'text') {
        editor.applyChange({ type: 'text.clearFormatting', range: selection })
      }
      editor.applyParagraphFormat({ styleId: 'Normal' })
    },
    armFormatPainter(isKept = false) {
      if (painted.value && !isKept) return disarm()
      const { selection } = editor.snapshot.value
      if (!selection) return
      const [format, list] = [copiedFormat(selection), copiedList(selection)]
      painted.value = { format, list, sourceKey: keyOf(selection), isKept }
      isPainterArmed.value = true
      addEventListener('pointerup', paintSoon, true)
      addEventListener('keyup', paintSoon, true)
    },
  }
}
