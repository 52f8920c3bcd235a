import { computed } from 'vue'
import type { ComputedRef } from 'vue'
import { phoneLayouts, useMediaQuery, useRibbonMode, useStandsIn } from '@/ui/base'

/** True where menus open as a sheet from below: in a phone's ribbon, in a phone layout, or under a finger. */
export function useCoarseMenuMode(trigger: () => Element | null | undefined): ComputedRef<boolean> {
  const ribbonMode = useRibbonMode()
  const coarsePointer = useMediaQuery('(pointer: coarse)')
  const inPhoneLayout = useStandsIn(trigger, `.qrn-kit-mobile-ui, ${phoneLayouts}`)
  return computed(() => ribbonMode.value === 'mobile' || coarsePointer.value || inPhoneLayout.value)
}
