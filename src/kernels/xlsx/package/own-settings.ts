import type { ExternalLink, SolverModel } from '@/spreadsheet/session/model'
import type { LocaleSettings } from '@/text/numbers'
import { childOf, childrenOf, type XmlNode } from './xml-tree'

/** Marks our own entry among the extensions of the workbook part. */
export const OWN_EXTENSION = '{6B1D5A2E-2F0C-4B8E-9C57-0E6A7C3F41D9}'
export const OWN_NAMESPACE = 'urn:vornhall:workbook-settings'

/** Settings that the format has no place for. */
export interface OwnSettings {
  readonly locale?: Partial<LocaleSettings>
  readonly solverModels?: readonly SolverModel[]
  /** Keys of sheets whose filter has no header row. */
  readonly filtersWithoutHeader?: readonly number[]
  /** Rows of filtered lists that are hidden without the filter, too, by the key of their sheet: first and last of each run. */
  readonly hiddenInFilters?: Readonly<Record<number, readonly (readonly [first: number, last: number])[]>>
  /** Of links to other workbooks, found again by where they lead. */
  readonly links?: readonly OwnLinkSettings[]
}

export interface OwnLinkSettings extends Pick<ExternalLink, 'target' | 'refreshOnOpen'> {
  /** Absent when the link is called like the file that it leads to. */
  readonly name?: string
}

export function readOwnSettings(root: XmlNode): OwnSettings {
  const extension = childrenOf(childOf(root, 'extLst'), 'ext').find(
    ({ attributes }) => attributes.uri === OWN_EXTENSION,
  )
  const text = extension?.children[0]?.text
  if (!text) return {}
  try {
    const settings: unknown = JSON.parse(text)
    return typeof settings === 'object' && settings !== null ? settings : {}
  } catch {
    // Another program may have cut the text: the workbook opens with its defaults.
    return {}
  }
}
