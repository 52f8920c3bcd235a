import { type AutoFilter, filtersOf } from '@/spreadsheet/session/model'
import type { Area, Sheet, SheetTable } from '../store'
import { areaName } from './references'

type Filtered = Pick<Sheet, 'settings' | 'tables'>

/** The part of a table that its filter covers. */
export const filteredArea = ({ area, totalsRows }: SheetTable): Area => ({ ...area, bottom: area.bottom - totalsRows })

export const filterOfTable = ({ settings }: Filtered, table: SheetTable): AutoFilter | undefined =>
  filtersOf(settings).find(({ range }) => range === areaName(filteredArea(table)))

/** The one filter that a sheet may have beside those of its tables. */
export const ownFilter = ({ settings, tables }: Filtered): AutoFilter | undefined =>
  filtersOf(settings).find(({ range }) => !tables.some((table) => range === areaName(filteredArea(table))))
