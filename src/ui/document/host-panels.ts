import { computed, type Ref, watch } from 'vue'

export interface PanelProps {
  /** Panels beside the document, if the host wants to say whether they are open. */
  leftPanelOpen?: boolean
  rightPanelOpen?: boolean
  commentsOpen?: boolean
}

export interface PanelEvents {
  'update:leftPanelOpen': [isOpen: boolean]
  'update:rightPanelOpen': [isOpen: boolean]
  'update:commentsOpen': [isOpen: boolean]
}

type Tell = <Name extends keyof PanelEvents>(name: Name, ...payload: PanelEvents[Name]) => void
type Panel = 'left' | 'right' | 'comments'

const PROPS = { left: 'leftPanelOpen', right: 'rightPanelOpen', comments: 'commentsOpen' } as const

/** For `withDefaults`. */
export const panelDefaults = { leftPanelOpen: undefined, rightPanelOpen: undefined, commentsOpen: undefined } as const

/**
 * What the host says about the panels, what people make of them, and the members by which hosts open and close them.
 * Those that an editor lacks stay closed.
 */
export function useHostPanels(
  props: Readonly<PanelProps>,
  tell: Tell,
  panels: Readonly<Partial<Record<Panel, Ref<boolean>>>>,
) {
  for (const panel of ['left', 'right', 'comments'] as const) {
    const isOpen = panels[panel]
    if (!isOpen) continue
    watch(
      () => props[PROPS[panel]],
      (wanted) => wanted !== undefined && (isOpen.value = wanted),
      { immediate: true },
    )
    watch(isOpen, (now) => tell(`update:${PROPS[panel]}`, now))
  }
  const set = (panel: Panel) => (wanted: boolean) => {
    const isOpen = panels[panel]
    if (isOpen) isOpen.value = wanted
  }
  return {
    setLeftPanelOpen: set('left'),
    setRightPanelOpen: set('right'),
    setCommentsOpen: set('comments'),
    openLeftPanel: () => set('left')(true),
    closeLeftPanel: () => set('left')(false),
    openRightPanel: () => set('right')(true),
    closeRightPanel: () => set('right')(false),
    openCommentsPanel: () => set('comments')(true),
    closeCommentsPanel: () => set('comments')(false),
  }
}

/** The dock at the right as hosts see it: open or not, with `first` where nothing else was asked for, and its comments. */
export function dockAsPanels<Id extends string>(dock: Ref<Id | undefined>, first: Id, comments: Id) {
  return {
    right: computed({
      get: () => dock.value !== undefined,
      set: (isOpen) => (dock.value = isOpen ? (dock.value ?? first) : undefined),
    }),
    comments: computed({
      get: () => dock.value === comments,
      set(isOpen) {
        if (isOpen) dock.value = comments
        else if (dock.value === comments) dock.value = undefined
      },
    }),
  }
}
