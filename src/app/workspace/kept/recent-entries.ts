import { textWith } from '@/text/search'
import type { EditorI18n } from '@/ui/base'
import { keyOfChinese } from '../../texts'
import type { DocumentTab } from '../document-tab'
import { nameOfContent } from '../formats/file-kinds'
import type { AppFormat, AppFormatEntry } from '../formats/format-table'
import type { WorkspaceState } from '../workspace'

/** A document as the start page and the phone's file list show it. */
export interface RecentEntry {
  /** Of its draft. */
  readonly id: string
  readonly fileName: string
  readonly format: AppFormat
  readonly formatLabel: string
  readonly preview?: string
  readonly favorite: boolean
  /** When it was saved or its unsaved changes were kept, whichever is later. */
  readonly savedAt: number
  readonly size?: number
  readonly isDraft: boolean
  /** Somebody saved it as it is now. */
  readonly isInFile?: boolean
  /** A crash left unsaved changes of it, or it is open with some. On phones drafts have them, unless there is no room. */
  readonly hasKeptWork: boolean
  readonly deliveryStatus?: string
}

/** What can be done with an entry of the list. */
export type RecentAction = 'favorite' | 'rename' | 'share' | 'export' | 'delete'

/**
 * Drafts and open documents, the newest first. What is open now knows its name and picture best. On phones the list is the
 * only way back to an open document: it is there also when the device had no room for its draft.
 */
export function recentEntries(
  {
    records,
    tabs,
    recordsWithKeptWork,
    phone,
  }: Pick<WorkspaceState, 'records' | 'tabs' | 'recordsWithKeptWork' | 'phone'>,
  formats: readonly AppFormatEntry[],
): readonly RecentEntry[] {
  const open = new Map<string, DocumentTab>(tabs.map((tab) => [tab.autosaveId, tab]))
  const labelOf = (format: string) => formats.find((row) => row.format === format)?.shortLabel ?? ''
  const kept = new Set(records.map(({ id }) => id))
  const openOnly = tabs.filter(({ autosaveId }) => phone && !kept.has(autosaveId))
  return records
    .map((record): RecentEntry => {
      const tab = open.get(record.id)
      return {
        id: record.id,
        fileName: tab ? nameOfContent(tab.fileName, record.blob.type) : record.fileName,
        format: record.format as AppFormat,
        formatLabel: labelOf(record.format),
        preview: tab?.preview ?? record.preview,
        favorite: tab?.favorite ?? record.favorite,
        savedAt: Math.max(record.savedAt, recordsWithKeptWork.get(record.id) ?? 0),
        size: record.blob.size,
        isDraft: tab?.isDraft ?? record.isDraft,
        isInFile: record.isInFile,
        hasKeptWork: (phone ? tab?.autosaveStatus === 'error' : !!tab?.dirty) || recordsWithKeptWork.has(record.id),
        deliveryStatus: record.deliveryStatus,
      }
    })
    .concat(openOnly.map((tab) => entryOfOpen(tab, labelOf(tab.format))))
    .toSorted((a, b) => b.savedAt - a.savedAt)
}

function entryOfOpen(tab: DocumentTab, formatLabel: string): RecentEntry {
  const { autosaveId: id, fileName, format, preview, favorite, sizeBytes, isDraft, deliveryStatus } = tab
  const isInFile = tab.savedRevision !== undefined && tab.savedRevision === tab.revision
  const hasKeptWork = !isInFile && tab.autosaveStatus === 'error'
  const savedAt = Date.now()
  const file = { id, fileName, format, formatLabel, preview, favorite, savedAt, size: sizeBytes }
  return { ...file, isDraft, isInFile, hasKeptWork, deliveryStatus }
}

/** The kinds that the lists can be narrowed to. */
export const entryFilters = {
  all: () => true,
  documents: ({ format }) => ['docx', 'markdown', 'text', 'pdf', 'ofd', 'epub'].includes(format),
  workbooks: ({ format }) => format === 'xlsx' || format === 'jmp',
  presentations: ({ format }) => format === 'pptx',
  notes: ({ format }) => format === 'notes',
  favorites: ({ favorite }) => favorite,
} satisfies Readonly<Record<string, (entry: RecentEntry) => boolean>>

export type EntryFilter = keyof typeof entryFilters

export function findEntries(
  entries: readonly RecentEntry[],
  filter: EntryFilter,
  query: string,
): readonly RecentEntry[] {
  const isFound = textWith(query)
  return entries.filter((entry) => entryFilters[filter](entry) && isFound(entry.fileName))
}

/** The name without its ending, which the icon tells already, except for the many kinds of text. */
export const titleOf = ({ fileName, format }: Pick<RecentEntry, 'fileName' | 'format'>) =>
  format === 'text' ? fileName : fileName.replace(/(?<=.)\.[^.]+$/, '')

/** "Just now", "Today 09:12", "Yesterday 18:40", "Monday 11:20", then the date. */
export function relativeTime(i18n: EditorI18n, time: number, now = Date.now()): string {
  if (now - time < 60_000) return i18n.t('time.justNow')
  const midnight = new Date(now).setHours(0, 0, 0, 0)
  const day = 86_400_000
  const clock = i18n.date(time, { hour: '2-digit', minute: '2-digit', hour12: false })
  if (time >= midnight) return i18n.t('time.today', { clock })
  if (time >= midnight - day) return i18n.t('time.yesterday', { clock })
  if (time >= midnight - 5 * day) return `${i18n.date(time, { weekday: 'long' })} ${clock}`
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear()
  return i18n.date(time, { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) })
}

/** Whether the document's latest words are in no file. */
export const isOnlyKept = ({ hasKeptWork, isDraft, isInFile }: RecentEntry) => hasKeptWork || (isDraft && !isInFile)

/** Where the document's latest words are: only here, or also in a file. */
export function storageText(i18n: EditorI18n, entry: RecentEntry): string {
  if (entry.hasKeptWork) return i18n.t('kept.title')
  if (isOnlyKept(entry)) return i18n.t(entry.deliveryStatus ? 'recent.draft' : 'recent.draftNotExported')
  return i18n.t('recent.saved')
}

/** One of our Chinese sentences, as drafts and tables keep them, in the language of the moment. */
export function localText(i18n: EditorI18n, chinese: string | undefined): string {
  const key = chinese && keyOfChinese(chinese)
  return key ? i18n.t(key) : (chinese ?? '')
}
