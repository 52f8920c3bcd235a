import type { FontResolver } from '@/text/fonts'
import type { MarkdownAiOptions } from '../ai/service'
import type { LinkResolver, ResourceResolver } from '../render/references'
import type { MarkdownSource } from '../session/source'

/** What the workspace lends to the AI commands. */
export interface MarkdownAiSettings extends Omit<MarkdownAiOptions, 'reveal' | 'transfer'> {
  readonly contentTransfer?: NonNullable<MarkdownAiOptions['transfer']>['store']
}

/** What the editor and the viewer let their hosts choose. */
export interface MarkdownViewProps {
  source?: MarkdownSource
  fileName?: string
  /** The title bar. */
  chrome?: boolean
  leftPanel?: boolean
  leftPanelOpen?: boolean
  navigationWidth?: number
  outline?: boolean
  search?: boolean
  statusBar?: boolean
  /** False keeps the document from connected applications. */
  ai?: boolean
  aiOptions?: MarkdownAiSettings
  /** Shows what connected applications read. */
  aiAutoScroll?: boolean
  allowHtml?: boolean
  resolveLink?: LinkResolver
  resolveResource?: ResourceResolver
  fontResolver?: FontResolver
}

/** For `withDefaults`: Vue gives absent booleans as false. */
export const markdownViewDefaults = {
  chrome: true,
  leftPanel: true,
  leftPanelOpen: undefined,
  outline: true,
  search: true,
  statusBar: true,
  ai: true,
  aiAutoScroll: true,
} as const
