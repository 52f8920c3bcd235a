import { computed, type ComputedRef, inject, type InjectionKey, provide } from 'vue'

const key: InjectionKey<ComputedRef<ReadonlySet<string>>> = Symbol('HiddenRibbonGroups')
const NONE = computed((): ReadonlySet<string> => new Set())

/** Takes groups out of the ribbon by their labels, for hosts that don't want them. */
export const provideHiddenRibbonGroups = (labels: ComputedRef<ReadonlySet<string>>): void => provide(key, labels)

export const useHiddenRibbonGroups = (): ComputedRef<ReadonlySet<string>> => inject(key, NONE)
