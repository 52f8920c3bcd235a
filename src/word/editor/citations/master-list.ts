import type { CitationSource } from '@/word/model'

const STORAGE_KEY = 'vornhall.docx.citationSources'

const isSource = (value: unknown): value is CitationSource =>
  typeof value === 'object' && value !== null && typeof (value as { id?: unknown }).id === 'string'

/** The sources that this browser keeps for all documents. What can't be read counts as none. */
export function readMasterSources(): readonly CitationSource[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isSource) : []
  } catch {
    return []
  }
}

export function writeMasterSources(sources: readonly CitationSource[]): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(sources))
  } catch {
    // The list holds until the editor is closed.
  }
}
