import { computed, type ComputedRef, shallowRef, type ShallowRef, watch } from 'vue'
import type { ContentControl } from '@/word/model'
import type { ContentControlPresentation, ContentControlPresentationProvider, ContentControlState } from '@/word/render'
import type { DocxEditorController } from '../editor-context'

type Visibility = 'always' | 'interaction' | 'never'

/** How a host wants a content control to look. What it leaves out looks as usual. */
export interface HostControlPresentation extends ContentControlPresentation {
  readonly className?: string
  /** The slot "content-control-popover" may open for it. */
  readonly popover?: boolean
  readonly label?: {
    readonly text?: string
    readonly ariaLabel?: string
    readonly color?: string
    readonly background?: string
    readonly borderColor?: string
    readonly visibility?: Visibility
  }
  /** Stands in the page's margin. */
  readonly marker?: {
    readonly text?: string
    readonly ariaLabel?: string
    readonly widthPx?: number
    readonly radiusPx?: number
    readonly color?: string
    readonly background?: string
  }
}

/** A content control with its place among the others. */
export interface PresentedControl {
  readonly control: ContentControl
  readonly id: string
  readonly parentId: string | null
  /** The outermost first. */
  readonly ancestorIds: readonly string[]
  readonly childIds: readonly string[]
  readonly depth: number
  readonly index: number
  readonly total: number
  readonly placement: 'inline' | 'block'
}

export interface ContentControlPresentationOptions {
  readonly resolve: (context: {
    readonly item: PresentedControl
    readonly readonly: boolean
    /** It, or one around it, can't be changed. */
    readonly contentLocked: boolean
  }) => HostControlPresentation | null | undefined
  readonly markers?: boolean
  /** Between the markers of controls within controls. */
  readonly nestedIndentPx?: number
  readonly popoverOpenDelayMs?: number
  readonly popoverCloseDelayMs?: number
}

type Reason = 'pointer' | 'keyboard' | 'api' | 'clear' | 'document-change'

/** What the host hears when another control is under the pointer, or is worked with. */
export interface ControlViewChange {
  readonly active: PresentedControl | null
  readonly hovered: PresentedControl | null
  readonly reason: Reason
}

export interface ControlPresentationFailure {
  readonly item: PresentedControl
  readonly phase: 'tokens' | 'resolve'
  readonly error: unknown
}

export interface DocxControlPresentation {
  /** Nothing while the host has no say in it. */
  readonly controlPresentation: ComputedRef<ContentControlPresentationProvider | undefined>
  readonly presentedControls: ComputedRef<ReadonlyMap<string, PresentedControl>>
  readonly focusedControlId: ShallowRef<string | undefined>
  presentationOf(id: string): HostControlPresentation | undefined
  activateControl(id: string | undefined, reason: Reason): void
  hoverControl(id: string | undefined): void
  /** A control, or what stands for it, was clicked. */
  pressContentControl(id: string, event?: MouseEvent): void
  inspectControl(
    target: { readonly id: string },
    options?: { readonly reveal?: boolean; readonly signal?: AbortSignal },
  ): Promise<{ readonly status: 'found' | 'not-found' | 'cancelled'; readonly item?: PresentedControl }>
}

/** All controls, each behind the one around it. A chain without an end begins anywhere. */
export function presentControls(controls: readonly ContentControl[]): ReadonlyMap<string, PresentedControl> {
  const known = new Set(controls.map(({ id }) => id))
  const childrenOf = (id: string) => controls.filter(({ parentId }) => parentId === id)
  const found = new Map<string, PresentedControl>()
  const visit = (control: ContentControl, ancestorIds: readonly string[]) => {
    if (found.has(control.id)) return
    const children = childrenOf(control.id)
    found.set(control.id, {
      control,
      id: control.id,
      parentId: ancestorIds.at(-1) ?? null,
      ancestorIds,
      childIds: children.map(({ id }) => id),
      depth: ancestorIds.length,
      index: found.size,
      total: controls.length,
      placement: control.inlineNodeId === undefined ? 'block' : 'inline',
    })
    for (const child of children) visit(child, [...ancestorIds, control.id])
  }
  for (const control of controls) if (!known.has(control.parentId ?? '')) visit(control, [])
  for (const control of controls) visit(control, [])
  return found
}

const CHOICES: Readonly<Record<string, readonly unknown[]>> = {
  lineStyle: ['solid', 'dashed', 'dotted'],
  visibility: ['always', 'interaction', 'never'],
}

function isSound(key: string, value: unknown): boolean {
  if (CHOICES[key]) return CHOICES[key].includes(value)
  if (key.endsWith('Px')) return typeof value === 'number' && Number.isFinite(value) && value >= 0
  if (key === 'text' || key === 'ariaLabel') return typeof value === 'string'
  if (!/color$|^background$/i.test(key)) return true
  return typeof value === 'string' && !/url\s*\(/i.test(value) && CSS.supports('color', value)
}

/** Without what no style sheet would take, or what would load something from elsewhere. */
function soundTokens<Group extends object>(group: Group, onBad: () => void): Group {
  const entries = Object.entries(group).flatMap(([key, value]) => {
    if (value !== null && typeof value === 'object') return [[key, soundTokens(value as object, onBad)] as const]
    if (value === undefined || isSound(key, value)) return [[key, value] as const]
    onBad()
    return []
  })
  return Object.fromEntries(entries) as Group
}

export function useDocxControlPresentation(
  editor: Pick<
    DocxEditorController,
    'props' | 'emit' | 'snapshot' | 'readonlySurface' | 'canvasDocumentKey' | 'revealBlock' | 'selectContentControl'
  >,
): DocxControlPresentation {
  const activeId = shallowRef<string>()
  const hoveredId = shallowRef<string>()
  const focusedControlId = shallowRef<string>()
  const options = () => editor.props.contentControlPresentation
  /** The same list while only text changes, so that the host isn't asked anew for every letter. */
  const controls = computed(() => editor.snapshot.value.document.contentControls)
  const items = computed(() => presentControls(controls.value))
  const itemOf = (id: string | undefined) => (id === undefined ? null : (items.value.get(id) ?? null))
  const tell = (reason: Reason) =>
    editor.emit('contentControlViewChange', {
      active: itemOf(activeId.value),
      hovered: itemOf(hoveredId.value),
      reason,
    })
  const isLocked = ({ lock }: ContentControl) => lock === 'contentLocked' || lock === 'sdtContentLocked'

  /** Answers of the host, asked once for each state of the controls. */
  const answers = computed(() => {
    const [given, readonly] = [options(), editor.readonlySurface.value]
    const known = new Map<string, HostControlPresentation | undefined>()
    const { value: all } = items
    return (id: string) => {
      const item = all.get(id)
      if (!given || !item) return undefined
      if (known.has(id)) return known.get(id)
      const fail = (phase: ControlPresentationFailure['phase'], error: unknown) =>
        editor.emit('contentControlPresentationError', { item, phase, error })
      let answer: HostControlPresentation | undefined
      try {
        const contentLocked = [id, ...item.ancestorIds].some((one) => isLocked(all.get(one)!.control))
        const own = given.resolve({ item, readonly, contentLocked })
        const onBad = () => fail('tokens', new TypeError('Invalid content control presentation token'))
        answer = own ? soundTokens(own, onBad) : undefined
      } catch (error) {
        fail('resolve', error)
      }
      known.set(id, answer)
      return answer
    }
  })
  const state = (id: string): ContentControlState => ({
    active: activeId.value === id,
    hovered: hoveredId.value === id,
    focused: focusedControlId.value === id,
    ancestorOfActive: itemOf(activeId.value)?.ancestorIds.includes(id) === true,
  })

  function activateControl(id: string | undefined, reason: Reason) {
    if (!options() || activeId.value === id) return
    activeId.value = id
    tell(reason)
  }
  watch(editor.canvasDocumentKey, () => {
    const hadAny = activeId.value !== undefined || hoveredId.value !== undefined
    activeId.value = hoveredId.value = focusedControlId.value = undefined
    if (hadAny) tell('document-change')
  })

  return {
    presentedControls: items,
    focusedControlId,
    controlPresentation: computed(() =>
      options() ? { presentation: (id: string) => answers.value(id), state } : undefined,
    ),
    presentationOf: (id) => answers.value(id),
    activateControl,
    hoverControl(id) {
      if (hoveredId.value === id) return
      hoveredId.value = id
      tell('pointer')
    },
    pressContentControl(id, event) {
      const item = itemOf(id)
      // A click by the keyboard counts none.
      activateControl(id, event?.detail === 0 ? 'keyboard' : 'pointer')
      if (item && options() && editor.readonlySurface.value) editor.emit('clickContentControl', item.control, event)
      else editor.selectContentControl(id, true)
    },
    async inspectControl({ id }, { reveal, signal } = {}) {
      if (signal?.aborted) return { status: 'cancelled' }
      const item = itemOf(id)
      if (!item) return { status: 'not-found' }
      activateControl(id, 'api')
      const [first] = item.control.blockIds ?? []
      if (reveal && first !== undefined) await editor.revealBlock(first)
      return signal?.aborted ? { status: 'cancelled' } : { status: 'found', item }
    },
  }
}
