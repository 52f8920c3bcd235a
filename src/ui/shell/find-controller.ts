import type { Ref } from 'vue'
import type { IconName } from '@/ui/base'

/** One line of a list of matches. Ranges are offsets of what matched: start, then end. */
export interface FindResultItem {
  id: string
  label: string
  labelRange?: readonly [start: number, end: number]
  description?: string
  descriptionRange?: readonly [start: number, end: number]
  icon?: IconName
}

/** Something that narrows the search and with it what "Replace all" changes, such as to the page on show. */
export interface FindLimit {
  readonly label: string
  readonly isOn: Ref<boolean>
}

/** What the find box of an editor shows and drives. */
export interface FindController {
  readonly query: Readonly<Ref<string>>
  setQuery(text: string): unknown
  readonly replacement: Ref<string>
  readonly activeId: Readonly<Ref<string>>
  readonly items: Readonly<Ref<readonly FindResultItem[]>>
  /** Such as "2 of 6". */
  readonly status: Readonly<Ref<string>>
  readonly canReplace: Readonly<Ref<boolean>>
  readonly limits?: Readonly<Ref<readonly FindLimit[]>>
  select(item: FindResultItem): unknown
  /** 1 for the next match, -1 for the previous one. */
  submit(step: number): unknown
  clear(): unknown
  replaceCurrent(): unknown
  replaceAll(): unknown
}
