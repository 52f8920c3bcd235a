/*
 * Describes a small plain text format to the workspace: a Vue component edits it, and a converter
 * turns logs into it. The binding hands the source to the component, and what that exposes is
 * wrapped as an editor adapter.
 */
import { createEditorAdapter, type ArtifactFormatManifest, type FormatContribution } from '@/core/artifacts'
import { requestFileDelivery } from '@/core/host'
import PlainTextEditor from './PlainTextEditor.vue'

const manifest: ArtifactFormatManifest = {
  id: 'text',
  label: 'Plain text',
  extensions: ['txt'],
  mimeTypes: ['text/plain'],
  capabilities: { edit: true },
}

export const plainTextFormat: FormatContribution = {
  plugin: { manifest, open: () => Promise.reject(new Error('A text opens in its editor.')) },
  converters: [
    {
      manifest: {
        id: 'log-to-text',
        label: 'Log',
        source: { format: 'log', extensions: ['log'], mimeTypes: [] },
        target: { format: 'text', extensions: ['txt'], mimeTypes: [] },
        accepts: 'bytes',
        environment: 'headless',
        lossiness: 'lossless',
      },
      // The added first line tells a converted log from a text opened directly.
      convert: async (input) => new Blob(['From a log:\n', input.kind === 'bytes' ? input.blob : '']),
    },
  ],
  createBinding: ({ source, readonly, fileName }) => ({
    component: PlainTextEditor,
    props: { source, readonly, fileName, deliver: requestFileDelivery },
  }),
  adaptExposed: (exposed, { readonly }) => createEditorAdapter(manifest, exposed, { readonly }),
}
