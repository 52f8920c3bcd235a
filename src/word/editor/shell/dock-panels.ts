import { computed, onMounted, ref, type ComputedRef, type Ref, watch } from 'vue'
import type { IconName, TextKey } from '@/ui/base'
import { dockAt, type DockTabItem, enterPanel } from '@/ui/shell'
import type { DocxEditorEmit, DocxEditorProps } from '../editor-props'

/** Panels beside the pages; at the right, unless the host wants them elsewhere. */
export type DockPanelId =
  | 'styles'
  | 'format'
  | 'comments'
  | 'revisions'
  | 'references'
  | 'notes'
  | 'tables'
  | 'images'
  | 'content-controls'
  | 'issues'
  | 'compare'
  | 'rounds'
  | 'versions'

/** A panel of the host, whose content stands in the slot "dock-panel". */
export interface HostDockPanel {
  readonly id: string
  readonly label: string
  readonly icon?: IconName
  /** The label unless given. */
  readonly tooltip?: string
  /** Stands over the panel in place of the label. */
  readonly title?: string
  readonly disabled?: boolean
  readonly placement?: PanelSide
}

type PanelSide = 'left' | 'right'

/** Also one of the host's. */
type AnyPanelId = DockPanelId | (string & {})

/** What is open at both sides of the pages. */
export interface DocxPanels {
  /** All panels that there are. */
  readonly panelItems: ComputedRef<readonly DockTabItem[]>
  /** The tabs of the dock: panels that everybody needs, and those that were opened last. */
  readonly dockItems: ComputedRef<readonly DockTabItem[]>
  /** Panels that stand at the left, after the outline. */
  readonly leftItems: ComputedRef<readonly DockTabItem[]>
  /** What is open at the left: the outline, the bookmarks or a panel. */
  readonly activeNavigationTab: Ref<string>
  readonly navigationOpen: ComputedRef<boolean>
  readonly inspectorOpen: ComputedRef<boolean>
  readonly leftPanelAvailable: ComputedRef<boolean>
  readonly rightPanelAvailable: ComputedRef<boolean>
  /** Empty while the dock has nothing to show. */
  readonly activeDockTab: Readonly<Ref<string>>
  setLeftPanelOpen(open: boolean): void
  setRightPanelOpen(open: boolean): void
  /** A panel of the host. */
  hostPanel(id: string): HostDockPanel | undefined
  showDock(id: AnyPanelId): void
  /** For somebody who asked for the panel: by keyboard one goes on in it. */
  openDock(id: AnyPanelId): void
  /** For somebody who asked for the outline, as above. */
  openOutline(): void
  /** Closes the dock when the panel is the one that it shows. */
  toggleDock(id: AnyPanelId): void
  closeDock(): void
  hasDockPanel(id: AnyPanelId): boolean
  /** A document without headings opens without the outline, unless the host says otherwise. */
  arrangePanelsFor(outlineLength: number): void
}

export interface PanelPorts {
  readonly props: Readonly<DocxEditorProps>
  readonly emit: DocxEditorEmit
  readonly isReadonly: () => boolean
  readonly hasComments: () => boolean
  readonly tr: (key: TextKey) => string
  readonly root: () => HTMLElement | undefined
  /** Makes the pages fit into the room that they have now. */
  readonly fitPages: () => void
}

const PANELS: readonly { readonly id: DockPanelId; readonly key: TextKey; readonly icon: IconName }[] = [
  { id: 'styles', key: 'docx.dock.styles', icon: 'font' },
  { id: 'format', key: 'docx.layout.pageSetup', icon: 'page-margins' },
  { id: 'comments', key: 'docx.dock.comments', icon: 'comments' },
  { id: 'revisions', key: 'docx.dock.revisions', icon: 'track-changes' },
  { id: 'references', key: 'docx.dock.references', icon: 'link-action' },
  { id: 'notes', key: 'docx.dock.notes', icon: 'notes' },
  { id: 'tables', key: 'docx.dock.tables', icon: 'table-grid' },
  { id: 'images', key: 'docx.dock.images', icon: 'image' },
  { id: 'content-controls', key: 'docx.dock.contentControls', icon: 'content-control' },
  { id: 'issues', key: 'docx.dock.issues', icon: 'accessibility' },
  { id: 'compare', key: 'docx.dock.compare', icon: 'contrast' },
  { id: 'rounds', key: 'docx.dock.rounds', icon: 'data-check' },
  { id: 'versions', key: 'docx.dock.versions', icon: 'history' },
]

const ALWAYS_SHOWN: readonly string[] = ['styles', 'comments', 'revisions'] satisfies DockPanelId[]
/** So many other tabs have room. */
const MOST_OTHERS = 3

/** Below it both panels together leave no room for a page. */
const NARROW = 1100

export function useDocxPanels(ports: PanelPorts): DocxPanels {
  const { props, emit } = ports
  const navigationClosed = ref(true)
  const inspectorClosed = ref((props.rightPanelOpen ?? props.defaultDockOpen) !== true)
  const activeDockTab = ref('')

  const isOffered = (id: DockPanelId) => {
    if (id === 'versions') return props.versionAdapter !== undefined
    if (id === 'styles') return !ports.isReadonly() && props.showStylePanel !== false
    if (id === 'format') return !ports.isReadonly() && props.showPageSetup !== false
    if (id === 'comments') return ports.hasComments()
    if (id === 'revisions') return props.showChanges !== false
    if (id === 'content-controls') return props.contentControls !== false
    if (id === 'references' || id === 'notes') return props.references === true
    return true
  }
  const hostPanels = () => props.customDockPanels ?? []
  const lastOpened = ref<readonly string[]>([])
  const hostPanel = (id: string) => hostPanels().find((panel) => panel.id === id)
  const sideOf = (id: string): PanelSide => hostPanel(id)?.placement ?? props.objectPanelPlacement?.[id] ?? 'right'
  const panelItems = computed(() =>
    [
      ...PANELS.filter(({ id }) => isOffered(id) && (!props.dockPanels || props.dockPanels.includes(id))).map(
        ({ id, key, icon }) => ({ id, label: ports.tr(key), icon }),
      ),
      ...hostPanels().map(({ icon = 'inspect', label, title, tooltip, ...panel }) => ({
        ...panel,
        icon,
        label: title?.trim() || label,
        title: tooltip?.trim() || label,
      })),
    ].filter(({ id }) => props[`${sideOf(id)}Panel`] !== false),
  )
  const leftItems = computed(() => panelItems.value.filter(({ id }) => sideOf(id) === 'left'))
  const activeNavigationTab = ref('')
  const dockItems = computed(() =>
    panelItems.value.filter(
      ({ id }) =>
        sideOf(id) === 'right' &&
        (ALWAYS_SHOWN.includes(id) || lastOpened.value.includes(id) || hostPanel(id) !== undefined),
    ),
  )
  const hasDockPanel = (id: AnyPanelId) => panelItems.value.some((item) => item.id === id)
  const leftPanelAvailable = computed(
    () => props.leftPanel !== false && (props.showOutline !== false || leftItems.value.length > 0),
  )
  const rightPanelAvailable = computed(() => panelItems.value.length > leftItems.value.length)
  const isNarrow = () => {
    const width = ports.root()?.clientWidth ?? 0
    return width > 0 && width < NARROW
  }

  function setLeftPanelOpen(open: boolean) {
    if (open && !leftPanelAvailable.value) return
    if (open && isNarrow()) setRightPanelOpen(false)
    if (navigationClosed.value === !open) return
    navigationClosed.value = !open
    emit('update:leftPanelOpen', open)
  }

  function setRightPanelOpen(open: boolean) {
    if (open && !rightPanelAvailable.value) return
    if (inspectorClosed.value === !open) return
    inspectorClosed.value = !open
    emit('update:rightPanelOpen', open)
  }

  function showDock(id: AnyPanelId) {
    if (!hasDockPanel(id)) return
    if (sideOf(id) === 'left') {
      activeNavigationTab.value = id
      return setLeftPanelOpen(true)
    }
    if (!dockItems.value.some((item) => item.id === id)) {
      lastOpened.value = [...lastOpened.value, id].slice(-MOST_OTHERS)
    }
    activeDockTab.value = id
    if (isNarrow()) setLeftPanelOpen(false)
    setRightPanelOpen(true)
  }

  function openDock(id: AnyPanelId) {
    showDock(id)
    void enterPanel(dockAt(sideOf(id)))
  }

  const shownTab = computed(() => {
    const items = dockItems.value
    return items.some(({ id }) => id === activeDockTab.value) ? activeDockTab.value : (items[0]?.id ?? '')
  })

  /** Panels that the host may open and close by a property of their own. */
  const followHost = (id: DockPanelId, prop: 'commentsOpen' | 'contentControlsOpen') => {
    const isOpen = computed(() => !inspectorClosed.value && shownTab.value === id)
    watch(
      () => props[prop],
      (wanted) => {
        if (wanted === undefined || wanted === isOpen.value) return
        if (wanted) showDock(id)
        else setRightPanelOpen(false)
      },
      { immediate: true },
    )
    watch(isOpen, (now) => emit(`update:${prop}`, now))
  }
  for (const [prop, closed] of [
    ['leftPanelOpen', navigationClosed],
    ['rightPanelOpen', inspectorClosed],
  ] as const) {
    watch(
      () => props[prop],
      (wanted) => wanted === undefined || (closed.value = !wanted),
    )
  }
  const navigationOpen = computed(() => leftPanelAvailable.value && !navigationClosed.value)
  const inspectorOpen = computed(() => rightPanelAvailable.value && !inspectorClosed.value)
  // Which panels there are depends on parts of the editor that are made after this one.
  onMounted(() => {
    // On a tablet held upright, a panel would push the pages half out of view.
    watch([navigationOpen, inspectorOpen], () => isNarrow() && ports.fitPages())
    followHost('comments', 'commentsOpen')
    followHost('content-controls', 'contentControlsOpen')
  })

  return {
    hostPanel,
    leftItems,
    activeNavigationTab,
    panelItems,
    dockItems,
    leftPanelAvailable,
    rightPanelAvailable,
    navigationOpen,
    inspectorOpen,
    activeDockTab: shownTab,
    setLeftPanelOpen,
    setRightPanelOpen,
    showDock,
    openDock,
    openOutline() {
      setLeftPanelOpen(true)
      void enterPanel(dockAt('left'))
    },
    toggleDock: (id) => (shownTab.value === id && !inspectorClosed.value ? setRightPanelOpen(false) : openDock(id)),
    closeDock: () => setRightPanelOpen(false),
    hasDockPanel,
    arrangePanelsFor(outlineLength) {
      navigationClosed.value = !(props.leftPanelOpen ?? (outlineLength > 1 && !isNarrow()))
    },
  }
}
