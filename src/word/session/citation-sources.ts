import { type CitationList, type CitationSource, isWordSourceList, readCitationList } from '@/word/model'
import { CompactWordSession } from './kernel/compact-session'
import { compileCompactWordKernel } from './kernel/kernel-module'

/** Sources out of a file: Word's own list, CSL JSON, BibTeX, RIS or EndNote XML. Nothing for other files. */
export async function parseCitationSources(text: string): Promise<CitationList | undefined> {
  if (!isWordSourceList(text)) return readCitationList(text)
  const session = await CompactWordSession.create(await compileCompactWordKernel())
  try {
    const { sources } = session.request<'parseWordSources'>({ op: 'parseWordSources', text })
    return sources ? { format: 'word', items: sources as readonly CitationSource[] } : undefined
  } finally {
    session.close()
  }
}
