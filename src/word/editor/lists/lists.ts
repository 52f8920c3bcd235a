import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import {
  type DocxCommand,
  findParagraph,
  headingLevelOf,
  isEmptyInlines,
  type NumberingDefinition,
  type ParagraphBlock,
  paragraphsOf,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { listPresets } from './list-presets'

export type ListKind = NumberingDefinition['kind']
type ListAction = Omit<DocxCommand<'paragraph.list'>, 'type' | 'blockIds'>

/** Lists of the document: to apply, number anew and design. */
export interface DocxLists {
  /** Ids of the definitions used last, the latest first. */
  readonly recentListIds: ShallowRef<Readonly<Record<ListKind, readonly string[]>>>
  /** Those of the document, then the built-in ones. */
  readonly availableListDefinitions: ComputedRef<readonly NumberingDefinition[]>
  readonly activeListDefinition: ComputedRef<NumberingDefinition | undefined>
  readonly activeListKind: ComputedRef<ListKind | undefined>
  readonly listDesignerOpen: Ref<boolean>
  /** A copy: the document changes when it is saved. */
  readonly listDesignerDefinition: ShallowRef<NumberingDefinition | undefined>
  applyListDefinition(definition: NumberingDefinition): void
  /** The list right above or the one used last, or none when the paragraph already is in a list of this kind. */
  primaryListAction(kind: ListKind): void
  changeListLevel(step: 1 | -1): void
  changeList(action: ListAction, blockIds?: readonly string[]): void
  openListDesigner(definition?: NumberingDefinition): void
  openNewListDesigner(kind: ListKind): void
  saveListDefinition(definition: NumberingDefinition): void
}

const KIND_OF_TYPE: Readonly<Record<string, ListKind>> = {
  bullet: 'bullet',
  decimal: 'numbering',
  multilevel: 'multilevel',
}
const MOST_RECENT = 3

/** Files hold lists that show nothing, such as that of headings without numbers. Nobody chooses them. */
const showsMarks = ({ levels: [first] }: NumberingDefinition) => first?.format !== 'none' || !!first.levelText?.trim()

/** Whether a paragraph among others gets a number with them. */
const isListed = ({ listId, children }: ParagraphBlock) => listId !== undefined || !isEmptyInlines(children)

const listIdOf = (paragraph: ParagraphBlock | undefined) => paragraph?.listId ?? paragraph?.numbering?.id

export function useDocxLists(
  editor: Pick<
    DocxEditorController,
    'snapshot' | 'selectionFormat' | 'selectedParagraphIds' | 'applyParagraphFormat' | 'applyChange' | 'i18n'
  >,
): DocxLists {
  const presets = computed(() => listPresets(editor.i18n.value.locale))
  const recentListIds = shallowRef<Record<ListKind, readonly string[]>>({ bullet: [], numbering: [], multilevel: [] })
  const listDesignerOpen = ref(false)
  const listDesignerDefinition = shallowRef<NumberingDefinition>()
  let isUpdating = false

  const definitions = computed(() => editor.snapshot.value.document.numberingDefinitions)
  const availableListDefinitions = computed(() => [...definitions.value.filter(showsMarks), ...presets.value])
  const activeParagraph = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (!selection || selection.kind === 'object') return undefined
    const { anchor, focus } = selection
    const paragraph = findParagraph(document, anchor.blockId)
    const isMeant = anchor.blockId === focus.blockId || (paragraph && isListed(paragraph))
    return isMeant ? paragraph : findParagraph(document, chosenParagraphs()[0] ?? '')
  })
  const activeListDefinition = computed(() => {
    const id = listIdOf(activeParagraph.value)
    return definitions.value.find((definition) => definition.id === id)
  })
  const activeListKind = computed(
    () =>
      KIND_OF_TYPE[editor.selectionFormat.value.listType ?? ''] ??
      // Lists of styles are those of their paragraphs, too.
      (activeParagraph.value?.numbering && activeListDefinition.value?.kind),
  )
  const isInDocument = ({ id }: NumberingDefinition) => definitions.value.some((definition) => definition.id === id)

  function remember(kind: ListKind, id: string) {
    const ids = [id, ...recentListIds.value[kind].filter((one) => one !== id)].slice(0, MOST_RECENT)
    recentListIds.value = { ...recentListIds.value, [kind]: ids }
  }

  /** Lines that are blank between those of a selection get no numbers, unless it has no others. */
  function chosenParagraphs(): readonly string[] {
    const blockIds = editor.selectedParagraphIds()
    const { document, selection } = editor.snapshot.value
    if (blockIds.length < 2 || selection?.kind === 'table') return blockIds
    const chosen = new Set(blockIds)
    const written = paragraphsOf(document).flatMap((one) => (chosen.has(one.id) && isListed(one) ? [one.id] : []))
    return written.length > 0 ? written : blockIds
  }

  function changeList(action: ListAction, blockIds = chosenParagraphs()) {
    if (!blockIds.length) return false
    return editor.applyChange({ type: 'paragraph.list', blockIds, ...action }) !== undefined
  }

  /**
   * A scheme for all levels, or others of the same kind, are meant for the whole list that the caret stands in: numbers
   * that look otherwise would begin anew behind the paragraph. Bullets for a numbered item are for that alone.
   */
  function paragraphsFor({ kind }: NumberingDefinition): readonly string[] {
    const blockIds = chosenParagraphs()
    const { document } = editor.snapshot.value
    const listId = findParagraph(document, blockIds[0] ?? '')?.listId
    const isMeant = kind === 'multilevel' || definitions.value.find(({ id }) => id === listId)?.kind === kind
    if (!isMeant || blockIds.length > 1 || listId === undefined) return blockIds
    return paragraphsOf(document).flatMap((one) => (one.listId === listId ? [one.id] : []))
  }

  function applyListDefinition(definition: NumberingDefinition, blockIds = paragraphsFor(definition)) {
    const [first] = blockIds
    const which = isInDocument(definition) ? { listId: definition.id } : { definition }
    if (first === undefined || !changeList({ action: 'apply', ...which }, blockIds)) return
    const id = listIdOf(findParagraph(editor.snapshot.value.document, first))
    if (id !== undefined) remember(definition.kind, id)
  }

  /**
   * Whoever numbers the chapters by their styles doesn't mean the text that the caret happens to stand in. Headings that
   * one list has numbered one by one follow their styles, too.
   */
  function paragraphsOfStyles(definition: NumberingDefinition): readonly string[] {
    const styles = new Set(definition.levels.map(({ style }) => style))
    const { document } = editor.snapshot.value
    const found = paragraphsOf(document).filter(({ styleId }) => styleId && styles.has(styleId))
    if (!found.length) return paragraphsFor(definition)
    const headings = found.filter((one) => one.listId !== undefined && headingLevelOf(document, one) !== undefined)
    const numbered = headings.filter(({ listId }) => listId === headings[0]!.listId)
    return (numbered.length ? numbered : found.slice(0, 1)).map(({ id }) => id)
  }

  /** The list that the paragraph right above the selection belongs to. */
  function listAbove(): NumberingDefinition | undefined {
    const paragraphs = paragraphsOf(editor.snapshot.value.document)
    const [first] = editor.selectedParagraphIds()
    const id = listIdOf(paragraphs[paragraphs.findIndex((one) => one.id === first) - 1])
    return definitions.value.find((definition) => definition.id === id)
  }

  /** Whether the selection is a heading of chapters that a list numbers. */
  function continuesList({ id }: NumberingDefinition): boolean {
    const { document } = editor.snapshot.value
    const [first] = editor.selectedParagraphIds()
    const paragraphs = paragraphsOf(document)
    const index = paragraphs.findIndex((one) => one.id === first)
    const isHeading = (one: ParagraphBlock) => headingLevelOf(document, one) !== undefined
    const isNumbered = (one: ParagraphBlock) => listIdOf(one) === id && isHeading(one)
    return index > 0 && isHeading(paragraphs[index]!) && paragraphs.slice(0, index).some(isNumbered)
  }

  /** Another list that looks the same, with numbers of its own. */
  function startList({ levels, ...definition }: NumberingDefinition) {
    const own = levels.map((given) => {
      const { style: _, ...level } = given
      return level.level === 0 ? { ...level, start: 1 } : level
    })
    const [first] = chosenParagraphs()
    if (!changeList({ action: 'apply', definition: { ...definition, levels: own }, startAt: 1 })) return
    const id = listIdOf(findParagraph(editor.snapshot.value.document, first!))
    if (id !== undefined) remember(definition.kind, id)
  }

  function openDesigner(definition: NumberingDefinition, updates: boolean) {
    listDesignerDefinition.value = structuredClone(definition)
    isUpdating = updates
    listDesignerOpen.value = true
  }
  const presetOf = (kind: ListKind) => presets.value.find((preset) => preset.kind === kind)!

  return {
    recentListIds,
    availableListDefinitions,
    activeListDefinition,
    activeListKind,
    listDesignerOpen,
    listDesignerDefinition,
    applyListDefinition: (definition) => applyListDefinition(definition),
    changeList,
    primaryListAction(kind) {
      const isNumbered = kind === 'numbering' && activeListKind.value === 'multilevel'
      const isOfStyle = activeParagraph.value !== undefined && activeParagraph.value.listId === undefined
      if (activeListKind.value === kind || (isNumbered && isOfStyle)) {
        return editor.applyParagraphFormat({ listType: null })
      }
      const above = listAbove()
      if (above?.kind === kind) return applyListDefinition(above)
      const all = availableListDefinitions.value
      const [recent] = recentListIds.value[kind]
      const definition = all.find(({ id }) => id === recent) ?? all.find((one) => one.kind === kind)
      if (!definition) return
      if (kind === 'bullet' || !isInDocument(definition) || continuesList(definition)) applyListDefinition(definition)
      else startList(definition)
    },
    changeListLevel: (step) => void changeList({ action: step < 0 ? 'promote' : 'demote' }),
    openListDesigner(definition = activeListDefinition.value ?? presetOf(activeListKind.value ?? 'numbering')) {
      openDesigner(definition, isInDocument(definition))
    },
    openNewListDesigner: (kind) => openDesigner(presetOf(kind), false),
    saveListDefinition(definition) {
      if (!editor.selectedParagraphIds().length) return
      if (isUpdating) {
        changeList({ action: 'updateDefinition', listId: definition.id, definition })
        remember(definition.kind, definition.id)
      } else applyListDefinition(definition, paragraphsOfStyles(definition))
      listDesignerOpen.value = false
    },
  }
}
