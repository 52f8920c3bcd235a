import { computed, ref, watch, type ComputedRef, type Ref } from 'vue'
import { isEqual } from '@/schema'
import {
  type ContentControl,
  controlAt,
  type DocxCommand,
  findInlineNode,
  findParagraph,
  inlineControlRange,
  inlineLength,
  isControlInText,
  paragraphsOf,
  publicContentControl,
  sideTextsWith,
  type TextRange,
} from '@/word/model'
import { applyContentControlBindings, type AppliedBindings, type ApplyBindingsOptions } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'
import { collectNoteReferences } from '../references/notes'

/** Named regions of the document that are filled in, locked or bound to data. */
export interface DocxContentControls {
  readonly contentControls: ComputedRef<readonly ContentControl[]>
  /** The one that was chosen, else the innermost one at the caret. */
  readonly selectedContentControl: ComputedRef<ContentControl | undefined>
  /** Some text of a paragraph is selected, which a control can surround. */
  readonly canSurroundText: ComputedRef<boolean>
  /** Its properties are shown wherever the panel is open. */
  chooseContentControl(id: string): void
  /** Opens its properties, and brings it into view unless it was pressed there. */
  selectContentControl(id: string, isInView?: boolean): void
  clearContentControlChoice(): void
  /** Around the selected text, or around whole paragraphs. Each of several selected cells gets its own. */
  insertContentControl(around: 'text' | 'paragraphs'): void
  updateContentControl(change: Omit<DocxCommand<'contentControl.update'>, 'type' | 'id'>): void
  /** With what is in it, or only the control. */
  removeContentControl(control: ContentControl, withContent: boolean): void
  /** Its data comes from the host. */
  readonly isFillingControls: Readonly<Ref<boolean>>
  fillContentControls(options?: ApplyBindingsOptions): Promise<AppliedBindings>
}

export const isLockedAgainstRemoval = ({ lock }: ContentControl) => lock === 'sdtLocked' || lock === 'sdtContentLocked'

/** New controls stand in the `target`, which is the note or text box that is typed in, or the document. */
export function useDocxContentControls(
  editor: Pick<
    DocxEditorController,
    | 'props'
    | 'emit'
    | 'controller'
    | 'snapshot'
    | 'i18n'
    | 'tr'
    | 'readonlySurface'
    | 'applyChange'
    | 'applyChanges'
    | 'setEditorSelection'
    | 'revealBlock'
    | 'revealHeaderFooter'
    | 'revealInlineObject'
    | 'showDock'
    | 'focusDocument'
    | 'textRegion'
    | 'selectedCells'
  >,
  target: Pick<DocxEditorController, 'snapshot' | 'applyChanges'>,
): DocxContentControls {
  const chosenId = ref<string>()
  const isFillingControls = ref(false)
  const document = () => editor.snapshot.value.document
  const contentControls = computed(() =>
    document().contentControls.filter((control) => isControlInText(document(), control)),
  )
  const textRange = () => {
    const { selection } = target.snapshot.value
    return selection && (selection.kind ?? 'text') === 'text' ? selection : undefined
  }
  watch(
    () => [target.snapshot.value.selection, editor.textRegion.value] as const,
    ([selection, region], [selected, before]) => {
      // Whoever goes from a note to the properties of its control leaves the note.
      if (before && !region) {
        chosenId.value ??= selected ? controlAt(before.snapshot.value!.document, selected)?.id : undefined
      } else if (region !== before || !isEqual(selection, selected)) chosenId.value = undefined
    },
    { flush: 'sync' },
  )

  /** Where a control holds a single paragraph, as in cells, one types over it as within a line. */
  function lineOf({ blockIds = [] }: ContentControl): TextRange | undefined {
    const paragraph = blockIds.length === 1 ? findParagraph(document(), blockIds[0]!) : undefined
    if (!paragraph) return undefined
    const at = (offset: number) => ({ blockId: paragraph.id, offset })
    return { anchor: at(0), focus: at(inlineLength(paragraph.children)) }
  }

  function selectContentControl(id: string, isInView = false) {
    const control = contentControls.value.find((one) => one.id === id)
    if (!control) return
    const range = inlineControlRange(document(), control) ?? lineOf(control)
    const first = range?.anchor.blockId ?? control.blockIds?.find((blockId) => findParagraph(document(), blockId))
    if (!isInView && first !== undefined) {
      const start = { blockId: first, offset: 0 }
      editor.setEditorSelection(range ?? { anchor: start, focus: start })
      void editor.revealBlock(first)
    }
    // After the selection, which forgets the choice.
    chosenId.value = id
    editor.showDock('content-controls')
    if (!isInView && first === undefined) void revealBeside(control)
  }

  /** Headers are shown, and notes; their text is typed where they are edited. */
  async function revealBeside(control: ContentControl) {
    const home = sideTextsWith(document(), control)[0]?.home
    if (home && 'sectionId' in home) await editor.revealHeaderFooter(home)
    else if (home?.kind === 'textBox') {
      if (home.header) return editor.revealHeaderFooter(home.header)
      const place = findInlineNode(document(), home.drawingId)
      if (place) await editor.revealInlineObject(home.drawingId, place.paragraph.id)
    } else if (home) {
      const note = collectNoteReferences(document(), home.kind).find(({ noteId }) => noteId === home.id)
      if (note) await editor.revealInlineObject(note.nodeId, note.blockId)
    }
  }

  function insert(commands: readonly DocxCommand<'contentControl.insert'>[], ...rest: DocxCommand[]) {
    const known = new Set(contentControls.value.map(({ id }) => id))
    const title = editor.tr('docx.contentControls.defaultTitle')
    target.applyChanges([...commands.map((command) => ({ title, ...command })), ...rest])
    editor.textRegion.value?.handOver()
    const made = contentControls.value.filter(({ id }) => !known.has(id))
    if (made.length === 1) selectContentControl(made[0]!.id, true)
    else if (made.length > 1) editor.showDock('content-controls')
  }

  const selectedContentControl = computed(() => {
    const { document: current, selection } = target.snapshot.value
    const find = (wanted: string | undefined) => contentControls.value.find(({ id }) => id === wanted)
    return find(chosenId.value) ?? find(selection ? controlAt(current, selection)?.id : undefined)
  })

  return {
    contentControls,
    selectedContentControl,
    canSurroundText: computed(() => {
      const range = textRange()
      return !!range && !isCollapsed(range) && range.anchor.blockId === range.focus.blockId
    }),
    chooseContentControl: (id) => (chosenId.value = id),
    selectContentControl,
    clearContentControlChoice: () => (chosenId.value = undefined),
    insertContentControl(around) {
      if (target.snapshot.value.selection?.kind === 'table' && !editor.textRegion.value) {
        const cells = editor.selectedCells.value.map(({ cell }) => cell.blocks.map(({ id }) => id))
        return insert(cells.map((blockIds) => ({ type: 'contentControl.insert', blockIds })))
      }
      const range = textRange()
      if (!range) return
      if (around === 'text') return insert([{ type: 'contentControl.insert', range }])
      const ends = [range.anchor.blockId, range.focus.blockId]
      const { document: text } = target.snapshot.value
      const isAtTop = ends.every((end) => text.blocks.some(({ id }) => id === end))
      const ids = (isAtTop ? text.blocks : paragraphsOf(text)).map(({ id }) => id)
      const [from, to] = ends.map((end) => ids.indexOf(end)).sort((a, b) => a - b)
      const blockIds = ids.slice(from, to! + 1)
      const last = blockIds.at(-1)!
      const isInside = last !== text.blocks.at(-1)?.id || editor.textRegion.value !== undefined
      if (isInside) return insert([{ type: 'contentControl.insert', blockIds }])
      // A press below the text leads to its last line, which would be in the control.
      insert(
        [{ type: 'contentControl.insert', blockIds }],
        { type: 'paragraph.insert', after: last, outsideContentControl: true },
        { type: 'selection.set', selection: range },
      )
    },
    updateContentControl(change) {
      const control = selectedContentControl.value
      if (!control) return
      const { id } = control
      const asks = publicContentControl(document(), { placeholder: '', ...control }).showingPlaceholder
      editor.applyChanges([
        { type: 'contentControl.update', id, ...change },
        // An empty one shows at once what it asks for.
        ...(asks && change.placeholder
          ? [{ type: 'contentControl.data.set', id, values: [{ kind: 'empty' }] } as const]
          : []),
      ])
    },
    removeContentControl({ id }, withContent) {
      editor.applyChange({ type: withContent ? 'contentControl.delete' : 'contentControl.unwrap', id })
      chosenId.value = undefined
    },
    isFillingControls,
    async fillContentControls(options) {
      const { contentControlDataProvider: provider } = editor.props
      if (!provider) throw new Error(editor.tr('docx.contentControls.dataProviderMissing'))
      isFillingControls.value = true
      try {
        const { locale } = editor.i18n.value
        const result = await applyContentControlBindings(editor.controller, provider, { locale, ...options })
        editor.emit('contentControlDataApplied', result)
        return result
      } catch (error) {
        editor.emit('contentControlDataError', error)
        throw error
      } finally {
        isFillingControls.value = false
      }
    },
  }
}
