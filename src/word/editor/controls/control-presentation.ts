/*
 * Places content controls in their nesting, asks the host how each should look, and tracks which
 * one is active, hovered or focused. `presentControls` orders the controls of the open document
 * and of the compared one, and `items` joins both in one map under the keys of `controlKey`. Looks
 * come from `resolve` through `answers`, which drops unusable values and remembers each result,
 * and the pages read them through `controlPresentation`. Presses, hovering and `inspect` change
 * the shared keys, and changes of the active or hovered one are emitted to the host. Replacing
 * either document resets all three keys.
 */
import { computed, type ComputedRef, getCurrentInstance, shallowRef, type ShallowRef, watch } from 'vue'
import type { ContentControl } from '@/word/model'
import type { ContentControlPresentation, ContentControlPresentationProvider, ContentControlState } from '@/word/render'
import type { DocxEditorController } from '../editor-context'

type Visibility = 'always' | 'interaction' | 'never'

/** Where a control of the open document, or of the one beside it, was clicked. */
export interface ContentControlClick {
  readonly control: ContentControl
  readonly source: ControlSource
  readonly event: MouseEvent
}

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

export type ControlSource = 'current' | 'original'

/** Tells the controls of both documents apart. */
export const controlKey = (source: ControlSource, id: string) => (source === 'original' ? `original ${id}` : id)

/** A content control with its place among the others. */
export interface PresentedControl {
  readonly control: ContentControl
  readonly id: string
  /** The number by which other programs know it. */
  readonly wordId: string
  /** The open document, or the one beside it. */
  readonly source: ControlSource
  /**
   * Null also when the named parent isn't in the list, or when the walk began a circle here.
   */
  readonly parentId: string | null
  /** The outermost first. */
  readonly ancestorIds: readonly string[]
  /**
   * Taken straight from the `parentId` of the others, so in a circle an ancestor can appear here
   * as well.
   */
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
  readonly phase: 'tokens' | 'resolve' | 'marker-slot' | 'popover-slot'
  readonly error: unknown
}

export interface ControlTarget {
  readonly id?: string
  readonly wordId?: string
  readonly source?: ControlSource
}

/**
 * `item` and `reveal` come only with the status 'found'.
 */
export interface InspectedControl {
  readonly status: 'found' | 'not-ready' | 'ambiguous' | 'not-found' | 'cancelled'
  readonly item?: PresentedControl
  readonly reveal?: 'revealed' | 'unavailable' | 'not-requested'
}

/** Content controls as their host sees them. Keys are those of `controlKey`. */
export interface DocxControlPresentation {
  /** For the pages of a document; nothing while the host has no say in it. */
  controlPresentation(source: ControlSource): ContentControlPresentationProvider | undefined
  readonly presentedControls: ComputedRef<ReadonlyMap<string, PresentedControl>>
  readonly focusedControlKey: ShallowRef<string | undefined>
  presentationOf(key: string): HostControlPresentation | undefined
  controlState(key: string): ContentControlState
  activateControl(key: string | undefined, reason: Reason): void
  hoverControl(key: string | undefined): void
  /** A control, or what stands for it, was clicked. */
  pressContentControl(key: string, event: MouseEvent): void
  /** What hosts ask about controls. */
  readonly controlView: {
    list(source?: ControlSource): readonly PresentedControl[]
    getActive(): PresentedControl | null
    inspect(
      target: ControlTarget,
      options?: { readonly reveal?: boolean; readonly signal?: AbortSignal },
    ): Promise<InspectedControl>
    clear(): void
  }
}

/** All controls, each behind the one around it. A chain without an end begins anywhere. */
export function presentControls(
  controls: readonly ContentControl[],
  source: ControlSource = 'current',
): ReadonlyMap<string, PresentedControl> {
  // Needed to spot the roots: a control whose parent isn't among those given counts as outermost.
  const known = new Set(controls.map(({ id }) => id))
  const childrenOf = (id: string) => controls.filter(({ parentId }) => parentId === id)
  const found = new Map<string, PresentedControl>()
  const visit = (control: ContentControl, ancestorIds: readonly string[]) => {
    // Ends the walk in a circle, and skips a control already placed under its parent or a second
    // one with the same id.
    if (found.has(control.id)) return
    const children = childrenOf(control.id)
    // Must be recorded before the children are visited, or a circle would recurse without end.
    // `index` is the number of controls found so far, so it follows the nesting and not the given
    // order. `wordId` is wrapped to a signed 32-bit number: '4294967295' becomes '-1', and an id
    // that isn't numeric becomes '0', so several controls can share one.
    found.set(control.id, {
      control,
      id: control.id,
      wordId: String(Number(control.id) | 0),
      source,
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
  // Real roots go first. Were the list simply walked in order, a child standing before its parent
  // would be taken for a root.
  for (const control of controls) if (!known.has(control.parentId ?? '')) visit(control, [])
  // What is left now belongs to circles or hangs below them. The first one met becomes the root of
  // its circle.
  for (const control of controls) visit(control, [])
  return found
}

const CHOICES: Readonly<Record<string, readonly unknown[]>> = {
  lineStyle: ['solid', 'dashed', 'dotted'],
  visibility: ['always', 'interaction', 'never'],
}

/**
 * Judges a value by the name of its key, whatever group it stands in. Keys that fit no rule pass
 * unchecked.
 */
function isSound(key: string, value: unknown): boolean {
  if (CHOICES[key]) return CHOICES[key].includes(value)
  if (key.endsWith('Px')) return typeof value === 'number' && Number.isFinite(value) && value >= 0
  if (key === 'text' || key === 'ariaLabel') return typeof value === 'string'
  // A `background` is tested as a colour too, so a gradient is refused just as `url(...)` is.
  if (!/color$|^background$/i.test(key)) return true
  return typeof value === 'string' && !/url\s*\(/i.test(value) && CSS.supports('color', value)
}

/** Without what no style sheet would take, or what would load something from elsewhere. */
function soundTokens<Group extends object>(group: Group, onBad: () => void): Group {
  // Groups such as `label` are checked at their own level, so one bad value costs only itself and
  // its neighbours stay. `onBad` runs once for each value dropped.
  const entries = Object.entries(group).flatMap(([key, value]) => {
    if (value !== null && typeof value === 'object') return [[key, soundTokens(value as object, onBad)] as const]
    if (value === undefined || isSound(key, value)) return [[key, value] as const]
    onBad()
    return []
  })
  return Object.fromEntries(entries) as Group
}

/** What stands for a whole control. */
const LABEL = '.qrn-kit-docx-word-content-control__label, .qrn-kit-docx-cc-label, .qrn-kit-docx-cc-marker'

export function useDocxControlPresentation(
  editor: Pick<
    DocxEditorController,
    | 'props'
    | 'emit'
    | 'snapshot'
    | 'loading'
    | 'readonlySurface'
    | 'canvasDocumentKey'
    | 'comparedOriginal'
    | 'wantedOriginalBlock'
    | 'revealBlock'
    | 'chooseContentControl'
    | 'selectContentControl'
  >,
): DocxControlPresentation {
  // Vue gives the instance only during setup, so it is kept here for the click handler, which
  // looks at its listeners later.
  const host = getCurrentInstance()
  const activeKey = shallowRef<string>()
  const hoveredKey = shallowRef<string>()
  const focusedControlKey = shallowRef<string>()
  const options = () => editor.props.contentControlPresentation
  /** The same list while only text changes, so that the host isn't asked anew for every letter. */
  const current = computed(() => editor.snapshot.value.document.contentControls)
  const original = computed(() => editor.comparedOriginal.value?.document.contentControls ?? [])
  // Both documents may hold the same id, hence the prefix: '7' is the control of the open document
  // and 'original 7' that of the other.
  const items = computed(() => {
    const all = [...presentControls(current.value).values(), ...presentControls(original.value, 'original').values()]
    return new Map(all.map((item) => [controlKey(item.source, item.id), item]))
  })
  const itemOf = (key: string | undefined) => (key === undefined ? null : (items.value.get(key) ?? null))
  const tell = (reason: Reason) =>
    editor.emit('contentControlViewChange', {
      active: itemOf(activeKey.value),
      hovered: itemOf(hoveredKey.value),
      reason,
    })
  // 'sdtLocked' is left out because it guards the control against removal, not its content against
  // change.
  const isLocked = ({ lock }: ContentControl) => lock === 'contentLocked' || lock === 'sdtContentLocked'

  /** Answers of the host, asked once for each state of the controls. */
  const answers = computed(() => {
    // Reading these here makes them dependencies, so new options, a change of read-only state or
    // new items start with an empty `known`.
    const [given, isReadonly] = [options(), editor.readonlySurface.value]
    const known = new Map<string, HostControlPresentation | undefined>()
    const { value: all } = items
    return (key: string) => {
      const item = all.get(key)
      if (!given || !item) return undefined
      // `has` and not `get`, since undefined is an answer as well and must not lead to asking
      // again.
      if (known.has(key)) return known.get(key)
      const fail = (phase: ControlPresentationFailure['phase'], error: unknown) =>
        editor.emit('contentControlPresentationError', { item, phase, error })
      let answer: HostControlPresentation | undefined
      try {
        // The ancestors are sure to be in the map, because `presentControls` lists only controls
        // it has placed itself.
        const contentLocked = [item.id, ...item.ancestorIds].some((id) =>
          isLocked(all.get(controlKey(item.source, id))!.control),
        )
        const own = given.resolve({ item, readonly: isReadonly || item.source === 'original', contentLocked })
        const onBad = () => fail('tokens', new TypeError('Invalid content control presentation token'))
        answer = own ? soundTokens(own, onBad) : undefined
      } catch (error) {
        fail('resolve', error)
      }
      // Failures are remembered too, so a `resolve` that throws is reported once for a state and
      // not at each drawing.
      known.set(key, answer)
      return answer
    }
  })
  // The sources are compared besides the ids, or a control would pass for an ancestor of an active
  // one in the other document.
  function controlState(key: string): ContentControlState {
    const active = itemOf(activeKey.value)
    const item = itemOf(key)
    return {
      active: activeKey.value === key,
      hovered: hoveredKey.value === key,
      focused: focusedControlKey.value === key,
      ancestorOfActive: !!item && active?.source === item.source && active.ancestorIds.includes(item.id),
    }
  }

  // Does nothing while the host gives no options, and tells nothing when the control is already
  // active.
  function activateControl(key: string | undefined, reason: Reason) {
    if (!options() || activeKey.value === key) return
    activeKey.value = key
    tell(reason)
  }
  // The focus is reset as well, but alone it sends no event, as the event carries only the active
  // and the hovered control.
  function clear(reason: Reason) {
    const hadAny = activeKey.value !== undefined || hoveredKey.value !== undefined
    activeKey.value = hoveredKey.value = focusedControlKey.value = undefined
    if (hadAny) tell(reason)
  }
  watch([editor.canvasDocumentKey, () => editor.comparedOriginal.value?.document], () => clear('document-change'))

  // The provider objects stay the same until the options change. They look up `answers.value` at
  // each call, so they never hold on to outdated answers.
  const providers = computed(() => {
    const provider = (source: ControlSource): ContentControlPresentationProvider => ({
      presentation: (id) => answers.value(controlKey(source, id)),
      state: (id) => controlState(controlKey(source, id)),
    })
    return options() ? { current: provider('current'), original: provider('original') } : undefined
  })

  return {
    presentedControls: items,
    focusedControlKey,
    controlPresentation: (source) => providers.value?.[source],
    presentationOf: (key) => answers.value(key),
    controlState,
    activateControl,
    hoverControl(key) {
      if (hoveredKey.value === key) return
      hoveredKey.value = key
      tell('pointer')
    },
    // The host gets `clickContentControl` last, when the control is already active and, in the
    // open document, chosen. One of the original is only activated and reported, since choosing
    // concerns the open document.
    pressContentControl(key, event) {
      const item = itemOf(key)
      if (!item) return
      // A click by the keyboard counts none.
      activateControl(key, event.detail === 0 ? 'keyboard' : 'pointer')
      if (item.source === 'current') {
        // A label opens the properties, with `true` because the control is already in view. A
        // press elsewhere only chooses it, without opening the panel.
        const isLabel = event.target instanceof Element && event.target.closest(LABEL) !== null
        // Whoever listens to clicks shows what belongs to the control.
        if (isLabel && !host?.vnode.props?.['onClickContentControl']) editor.selectContentControl(item.id, true)
        else editor.chooseContentControl(item.id)
      }
      editor.emit('clickContentControl', { control: item.control, source: item.source, event })
    },
    controlView: {
      list: (source = 'current') => Array.from(items.value.values()).filter((item) => item.source === source),
      getActive: () => itemOf(activeKey.value),
      clear: () => clear('clear'),
      async inspect({ id, wordId, source = 'current' }, { reveal, signal } = {}) {
        if (signal?.aborted) return { status: 'cancelled' }
        if (editor.loading.value) return { status: 'not-ready' }
        // An `id` wins over a `wordId`. Ids are unique within a source here, so only a shared
        // `wordId` can lead to 'ambiguous'.
        const [item, ...others] = Array.from(items.value.values()).filter(
          (one) => one.source === source && (id === undefined ? one.wordId === wordId : one.id === id),
        )
        if (!item) return { status: 'not-found' }
        if (others.length > 0) return { status: 'ambiguous' }
        activateControl(controlKey(source, item.id), 'api')
        if (!reveal) return { status: 'found', item, reveal: 'not-requested' }
        // A control without `blockIds` is still found and activated, but its reveal ends as
        // 'unavailable'.
        const [first] = item.control.blockIds ?? []
        let isShown = first !== undefined
        // For the original the block is only asked for, so 'revealed' comes without waiting. In
        // the open document the result of `revealBlock` decides.
        if (source === 'original') editor.wantedOriginalBlock.value = first
        else isShown &&= await editor.revealBlock(first!)
        // The signal may have been aborted during the wait above. The control stays active even
        // then.
        if (signal?.aborted) return { status: 'cancelled' }
        return { status: 'found', item, reveal: isShown ? 'revealed' : 'unavailable' }
      },
    },
  }
}
