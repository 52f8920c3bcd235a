/*
 * Builds the list of ribbon tabs from the props and the selection, and moves the active tab when
 * the selection calls for another one. useEditorTabs gets all the ids and a function that lists
 * the tabs on offer, and the watchers write to the active tab that it returns. Each of these
 * switches asks isOffered first, so a tab that the props leave out is not activated.
 */
import { computed, watch } from 'vue'
import { type EditorTabs, type RibbonTabItem, useEditorTabs } from '@/ui/ribbon'
import { findInlineNode } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

const STANDARD = ['home', 'insert', 'layout', 'references', 'review', 'view'] as const
const CONTEXTUAL = ['table', 'picture-format', 'drawing', 'smartart-format', 'equation']

export function useDocxRibbonTabs(editor: DocxEditorController): EditorTabs {
  const { tr, props } = editor
  // Without a list every tab is offered; an empty list offers none.
  const isOffered = (id: string) => !props.ribbonTabs || props.ribbonTabs.includes(id)

  const selectedKind = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (selection?.kind === 'table') return 'table'
    // Only the first selected object decides the kind, even when several are selected.
    const [id] = selection?.kind === 'object' ? (selection.objectIds ?? []) : []
    const node = id === undefined ? undefined : findInlineNode(document, id)?.node
    // Only an explicit false turns equations off; a formula then has no kind and brings up no tab.
    if (node?.type === 'math' && props.equations !== false) return 'equation'
    if (node?.type === 'inlineDrawing' || node?.type === 'inlineShape') return 'drawing'
    return node?.type === 'inlinePicture' ? 'picture' : undefined
  })
  // Falls back to "drawing" even when nothing is selected, so the drawing tab below also tests
  // selectedKind before it uses this as its label.
  const drawingKind = computed(() => {
    const node = editor.selectedDrawing.value
    return (node?.type === 'inlineDrawing' && node.advancedObject?.kind) || 'drawing'
  })
  /** The caret stands in a table. */
  const isInTable = computed(() => editor.selectedTable.value !== undefined)

  const ownTabs = (): RibbonTabItem[] => [
    ...STANDARD.filter((id) => isOffered(id) && (id !== 'references' || props.references !== false)).map((id) => ({
      id,
      label: tr(`docx.tabs.${id}`),
      ...(id === 'view' ? { mobileHidden: true } : {}),
    })),
    ...(isInTable.value && isOffered('table') ? [{ id: 'table', label: tr('docx.tabs.table'), context: 'table' }] : []),
    ...(selectedKind.value === 'picture' && isOffered('picture-format')
      ? [{ id: 'picture-format', label: tr('docx.tabs.picture'), context: 'picture' }]
      : []),
    ...(selectedKind.value === 'drawing' && isOffered('drawing')
      ? [{ id: 'drawing', label: tr(`docx.tabs.${drawingKind.value}`), context: 'drawing' }]
      : []),
    ...(drawingKind.value === 'smartArt' && isOffered('smartart-format')
      ? [{ id: 'smartart-format', label: tr('docx.tabs.smartArtFormat'), context: 'drawing' }]
      : []),
    ...(selectedKind.value === 'equation' && isOffered('equation')
      ? [{ id: 'equation', label: tr('docx.tabs.equation'), context: 'equation' }]
      : []),
  ]
  const tabs = useEditorTabs(props, { ids: [...STANDARD, ...CONTEXTUAL], tabs: ownTabs })
  const { active: activeTab } = tabs
  // Runs when the kind changes, so going from one picture straight to another keeps the tab that
  // the user is on. A picture needs its own line because its tab id differs from its kind.
  watch(selectedKind, (kind) => {
    if ((kind === 'equation' || kind === 'drawing') && isOffered(kind)) activeTab.value = kind
    if (kind === 'picture' && isOffered('picture-format')) activeTab.value = 'picture-format'
  })
  // Typing in a shape wants what formats text.
  watch(editor.textRegion, (region) => {
    if (region && activeTab.value === 'drawing' && isOffered('home')) activeTab.value = 'home'
  })
  // Only opening switches the tab; closing leaves it where it is.
  watch(editor.nonPrintingOpen, (isOpen) => isOpen && isOffered('view') && (activeTab.value = 'view'))
  return tabs
}
