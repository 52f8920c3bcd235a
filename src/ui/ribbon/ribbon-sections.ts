import { inject, type InjectionKey, provide } from 'vue'
import { useEditorI18n } from '@/ui/base'

/** Which groups of the ribbon a host wants: a list offers only these, a record takes out those that are false. */
export type RibbonSections = readonly string[] | Readonly<Record<string, boolean>>

type IsWanted = (names: () => readonly string[]) => boolean
const key: InjectionKey<IsWanted> = Symbol('RibbonSections')

/** Sections are named by tab and group, such as "home.clipboard". Nothing for `tab` leaves all groups where they are. */
export function provideRibbonSections(tab: () => string | undefined, sections: () => RibbonSections | undefined): void {
  provide(key, (names) => {
    const [open, wanted] = [tab(), sections()]
    if (open === undefined || !wanted) return true
    const ids = names().map((name) => `${open}.${name}`)
    return Array.isArray(wanted)
      ? ids.some((id) => wanted.includes(id))
      : !ids.some((id) => (wanted as Readonly<Record<string, boolean>>)[id] === false)
  })
}

/** Tells whether the host wants a group. Its name is the last part of its label's key. */
export function useRibbonSections(): (label: string | undefined) => boolean {
  const isWanted = inject(key, undefined)
  const i18n = useEditorI18n()
  if (!isWanted) return () => true
  const namesOf = (label: string) => i18n.value.keysOf(label).map((key) => key.slice(key.lastIndexOf('.') + 1))
  return (label) => !label || isWanted(() => namesOf(label))
}
