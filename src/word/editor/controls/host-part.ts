import { type ComponentPublicInstance, defineComponent, type PropType } from 'vue'
import type { ControlPresentationFailure, PresentedControl } from './control-presentation'

/** What a host draws for a content control, in a component of its own, so that its failures end there. */
export const HostPart = defineComponent({
  props: {
    item: { type: Object as PropType<PresentedControl>, required: true },
    phase: { type: String as PropType<ControlPresentationFailure['phase']>, required: true },
  },
  setup:
    (_, { slots }) =>
    () =>
      slots['default']?.(),
})

/** The part in which a component failed. */
export function hostPartAround(
  component: ComponentPublicInstance | null,
): InstanceType<typeof HostPart>['$props'] | undefined {
  for (let one = component; one; one = one.$parent) {
    if (one.$options === (HostPart as object)) return one.$props as InstanceType<typeof HostPart>['$props']
  }
  return undefined
}
