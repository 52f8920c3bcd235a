import {
  cloneVNode,
  Comment,
  defineAsyncComponent,
  defineComponent,
  h,
  onBeforeUnmount,
  ref,
  shallowRef,
  watch,
} from 'vue'
import type { VNode } from 'vue'

const TooltipBubble = defineAsyncComponent(() => import('./TooltipBubble.vue'))

/** Once a tooltip has closed, the next one opens at once for this many milliseconds. */
const skipDelay = 250
let lastClosed = -Infinity

export interface UiTooltipProps {
  text?: string
  side?: 'top' | 'right' | 'bottom' | 'left'
  /** Milliseconds of rest before it opens; 500 unless given. */
  delayDuration?: number
  disabled?: boolean
}

/**
 * Explains the slotted element, which stays the element it is. A ribbon holds a hundred of these, so each costs
 * a few listeners until the pointer first rests on its element.
 */
export const UiTooltip = defineComponent(
  (props: UiTooltipProps, { slots }) => {
    const trigger = shallowRef<HTMLElement>()
    const open = ref(false)
    let timer: ReturnType<typeof setTimeout> | undefined

    const usable = () => !props.disabled && !!props.text

    let resting: AbortController | undefined

    /** Listens for what ends the tooltip only while there may be one. */
    function show(element: EventTarget | null, delay: number) {
      if (!usable() || !(element instanceof HTMLElement)) return
      clearTimeout(timer)
      resting?.abort()
      resting = new AbortController()
      for (const type of ['pointerleave', 'pointerdown', 'click', 'blur']) {
        element.addEventListener(type, hide, { signal: resting.signal })
      }
      trigger.value = element
      if (delay > 0) timer = setTimeout(() => (open.value = usable()), delay)
      else open.value = true
    }
    function hide() {
      clearTimeout(timer)
      resting?.abort()
      if (open.value) lastClosed = performance.now()
      open.value = false
    }
    watch(usable, (can) => can || hide())
    onBeforeUnmount(hide)

    const listeners = {
      onPointerenter(event: PointerEvent) {
        if (event.pointerType === 'touch') return
        const soon = performance.now() - lastClosed < skipDelay
        show(event.currentTarget, soon ? 0 : (props.delayDuration ?? 500))
      },
      onFocus(event: FocusEvent) {
        if (event.target instanceof Element && event.target.matches(':focus-visible')) show(event.currentTarget, 0)
      },
    }

    return () => {
      const content = slots.default?.() ?? []
      const element = content.find((node: VNode) => node.type !== Comment)
      if (!element) return content
      return [
        cloneVNode(element, listeners, true),
        trigger.value
          ? h(TooltipBubble, {
              open: open.value,
              text: props.text ?? '',
              side: props.side ?? 'bottom',
              trigger: trigger.value,
              'onUpdate:open': (isOpen: boolean) => isOpen || hide(),
            })
          : null,
      ]
    }
  },
  { name: 'UiTooltip', props: ['text', 'side', 'delayDuration', 'disabled'], inheritAttrs: false },
)
