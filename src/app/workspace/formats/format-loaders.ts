import type { FormatContribution, UiArtifactFormatRegistry } from '@/core/artifacts'
import { AppFailure } from '../../failure'
import type { AppFormat, AppFormatEntry } from './format-table'
import type { Platform } from '../platform'

/** JMP tables come with the workbooks. */
export type LoaderKey = Exclude<AppFormat, 'jmp'>

/** Fetches an editor's module and gives its formats. */
export type ContributionLoader = () => Promise<readonly FormatContribution[]>

export type ContributionLoaders = Readonly<Partial<Record<LoaderKey, ContributionLoader>>>

/** What the workspace knows of its editors. */
export interface WorkspaceFormats {
  readonly appFormats: readonly AppFormatEntry[]
  readonly loaders: ContributionLoaders
  readonly loading: Map<LoaderKey, Promise<void>>
  readonly registry: UiArtifactFormatRegistry
}

/**
 * The editors, each loaded when a document first needs it. A format without an entry can't be opened, and the workspace
 * says so.
 */
export function formatContributionLoaders(platform: Platform): ContributionLoaders {
  return {
    markdown: async () => [(await import('@/markdown')).MARKDOWN_FORMAT_CONTRIBUTION],
    xlsx: async () => {
      const { jmpContribution, workbookContribution } = await import('@/spreadsheet/editor')
      return [workbookContribution, jmpContribution]
    },
    docx: async () => [(await import('@/word/editor')).docxContribution],
    image: async () => {
      const { IMAGE_FORMAT_CONTRIBUTION, MOBILE_IMAGE_CONTRIBUTION } = await import('@/image')
      return [platform.mobile ? MOBILE_IMAGE_CONTRIBUTION : IMAGE_FORMAT_CONTRIBUTION]
    },
    notes: async () => [(await import('@/notebook')).NOTES_FORMAT_CONTRIBUTION],
    epub: async () => [(await import('@/readers/epub')).epubContribution],
    ofd: async () => [(await import('@/readers/ofd')).ofdContribution],
    pdf: async () => [(await import('@/pdf')).pdfContribution],
    pptx: async () => [(await import('@/presentation/editor')).pptxContribution],
    text: async () => [(await import('@/readers/text')).textContribution],
    vsdx: async () => [(await import('@/diagram/editor')).vsdxContribution],
  }
}

export const loaderKeyOf = (format: AppFormat): LoaderKey => (format === 'jmp' ? 'xlsx' : format)

/** Resolves when the editors of a format are registered. Each module is loaded once; after a failure, again. */
export async function loadFormatContributions(workspace: WorkspaceFormats, format: AppFormat): Promise<void> {
  const key = loaderKeyOf(format)
  const load = workspace.loaders[key]
  if (!load) {
    const { documentLabel } = workspace.appFormats.find((row) => row.format === format)!
    throw new AppFailure('open.noEditor', { kind: documentLabel })
  }
  let loading = workspace.loading.get(key)
  if (!loading) {
    loading = load().then((contributions) => {
      for (const contribution of contributions) workspace.registry.register(contribution)
    })
    workspace.loading.set(key, loading)
    loading.catch(() => workspace.loading.delete(key))
  }
  await loading
}

/** For files whose ending tells nothing: any editor may know their kind. One that fails to load doesn't stop the others. */
export async function loadAllContributions(workspace: WorkspaceFormats): Promise<void> {
  const keys = Object.keys(workspace.loaders) as LoaderKey[]
  await Promise.allSettled(keys.map((key) => loadFormatContributions(workspace, key)))
}
