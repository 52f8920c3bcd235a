import { cloneVNode, Comment, defineComponent, withDirectives } from 'vue'
import { vTooltip } from './tooltip'
import type { TooltipOptions } from './tooltip'

/** Explains the slotted element, which stays the element it is. On a plain element, `v-tooltip` does the same. */
export const UiTooltip = defineComponent(
  (props: TooltipOptions, { slots }) =>
    () => {
      const content = slots.default?.() ?? []
      const element = content.find((node) => node.type !== Comment)
      return element ? withDirectives(cloneVNode(element), [[vTooltip, { ...props }]]) : content
    },
  { name: 'UiTooltip', props: ['text', 'side', 'delayDuration', 'disabled'] },
)
