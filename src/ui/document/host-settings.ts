import { shallowReactive, watch } from 'vue'

interface Settable {
  readonly?: boolean
  fileName?: string
}

/**
 * The properties that the host gives, and calls by which it sets two of them on the editor itself. What came last holds:
 * a property that changes after such a call takes its place.
 */
export function useHostSettings<Props extends Settable>(given: Props) {
  const called = shallowReactive<Settable>({})
  watch(
    () => given.readonly,
    () => delete called.readonly,
    { flush: 'sync' },
  )
  watch(
    () => given.fileName,
    () => delete called.fileName,
    { flush: 'sync' },
  )
  return {
    props: new Proxy(given, { get: (target, name) => Reflect.get(name in called ? called : target, name) }),
    settings: {
      setReadonly: (readonly: boolean) => void (called.readonly = readonly),
      setFileName: (fileName: string) => void (called.fileName = fileName),
    },
  }
}

export type HostSettings = ReturnType<typeof useHostSettings>['settings']
