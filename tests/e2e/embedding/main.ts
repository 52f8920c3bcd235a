import { type Component, createApp, h, shallowReactive } from 'vue'
import { EditorCommandRegistry } from '@/ui/tools'

/** The editors as a host mounts them, without the workspace. */
const editors = {
  docx: async () => (await import('@/word/editor')).DocxEditor,
  'docx-viewer': async () => (await import('@/word/editor')).DocxViewer,
  pptx: async () => (await import('@/presentation/editor')).PptxEditor,
  'pptx-viewer': async () => (await import('@/presentation/editor')).PptxViewer,
  vsdx: async () => (await import('@/diagram/editor')).VsdxEditor,
  xlsx: async () => (await import('@/spreadsheet/editor')).XlsxEditor,
} satisfies Record<string, () => Promise<Component>>

export interface Host {
  /** What the editor exposes. */
  editor: Record<string, (...values: unknown[]) => unknown>
  /** Every event so far, with what it brought. */
  readonly events: { readonly name: string; readonly payload: readonly unknown[] }[]
  /** Change them as a host would. */
  readonly props: Record<string, unknown>
  /** Where the editor lists its commands for the host. */
  readonly commands: EditorCommandRegistry
}

/** What the host puts into the editor: texts will do. */
type Slots = Record<string, (values: Record<string, unknown>) => string>

/** Mounts an editor and hears all of its events. Tests call it in the page. */
async function embed(format: keyof typeof editors, given: Record<string, unknown>, slots: Slots = {}): Promise<Host> {
  const component = (await editors[format]()) as Component & { readonly emits?: readonly string[] }
  const events: Host['events'] = []
  const listeners = Object.fromEntries(
    (component.emits ?? []).map((name: string) => [
      `on${name[0]!.toUpperCase()}${name.slice(1)}`,
      (...payload: unknown[]) => void events.push({ name, payload }),
    ]),
  )
  const commands = new EditorCommandRegistry()
  const host: Host = {
    editor: {},
    events,
    props: shallowReactive<Record<string, unknown>>({ commandRegistry: commands, ...given }),
    commands,
  }
  createApp({
    render: () =>
      h(
        component,
        {
          ...host.props,
          ...listeners,
          ref: (exposed: unknown) => (host.editor = (exposed ?? {}) as Host['editor']),
        },
        slots,
      ),
  }).mount('#editor')
  return host
}

declare global {
  interface Window {
    embed: typeof embed
    host: Host
  }
}
window.embed = embed
