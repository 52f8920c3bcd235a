import { computed, inject, provide } from 'vue'
import type { ComputedRef, InjectionKey } from 'vue'

/** `mobile`: tabs scroll sideways, commands stack in a column, menus open as sheets. */
export type RibbonMode = 'mobile' | 'desktop'

const modeKey: InjectionKey<ComputedRef<RibbonMode>> = Symbol('UiRibbonMode')

/**
 * The mode in force: the caller's own when it has one, else that of its surroundings, else `desktop`.
 * Whatever a component resolves holds for its descendants.
 */
export function useRibbonMode(own?: () => RibbonMode | undefined): ComputedRef<RibbonMode> {
  const around = inject(modeKey, undefined)
  const mode = computed(() => own?.() ?? around?.value ?? 'desktop')
  if (own) provide(modeKey, mode)
  return mode
}
