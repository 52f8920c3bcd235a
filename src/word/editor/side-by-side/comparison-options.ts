import { ref, type Ref, watch } from 'vue'
import type { DocxEditorEmit, DocxEditorProps } from '../editor-props'

/** How two documents are compared. People change it beside the list of differences. */
export const COMPARISON_OPTIONS = [
  'compareHighlight',
  'compareWordLevel',
  'compareContentOnly',
  'compareSyncScroll',
] as const

export type ComparisonOption = (typeof COMPARISON_OPTIONS)[number]

export type ComparisonOptions = { readonly [Name in ComparisonOption]: Ref<boolean> }

/** Follows what the host says, and tells it of every change. */
export function useComparisonOptions(props: Readonly<DocxEditorProps>, emit: DocxEditorEmit): ComparisonOptions {
  const option = (name: ComparisonOption) => {
    const isOn = ref(props[name] === true)
    watch(
      () => props[name],
      (given) => (isOn.value = given === true),
    )
    watch(isOn, (now) => now === props[name] || emit(`update:${name}`, now))
    return isOn
  }
  return {
    compareHighlight: option('compareHighlight'),
    compareWordLevel: option('compareWordLevel'),
    compareContentOnly: option('compareContentOnly'),
    compareSyncScroll: option('compareSyncScroll'),
  }
}
