import { shallowReactive, watch } from 'vue'
import { lendRandomIds } from '@/core/host'

interface Settable {
  readonly?: boolean
  fileName?: string
}

/**
 * The properties that the host gives, and calls by which it sets two of them on the editor itself. What came last holds:
 * a property that changes after such a call takes its place. `start` stands in for properties in the same way.
 */
export function useHostSettings<Props extends Settable>(given: Props, start: Partial<Props> = {}) {
  // Hosts' own pages may be served over plain http.
  lendRandomIds()
  const set = shallowReactive<Record<PropertyKey, unknown>>({ ...start })
  for (const name of new Set(['readonly', 'fileName', ...Object.keys(start)])) {
    watch(
      () => given[name as keyof Props],
      () => delete set[name],
      { flush: 'sync' },
    )
  }
  return {
    props: new Proxy(given, { get: (target, name) => Reflect.get(name in set ? set : target, name) }),
    settings: {
      setReadonly: (readonly: boolean) => void (set.readonly = readonly),
      setFileName: (fileName: string) => void (set.fileName = fileName),
    },
  }
}

export type HostSettings = ReturnType<typeof useHostSettings>['settings']
