import { QuickJSSandbox } from 'pdfjs-dist/legacy/build/pdf.sandbox.min.mjs'
import { pdfDataUrl } from 'virtual:pdf-data'
import type { PdfScriptReply, PdfScriptRequest, PdfScriptUpdate } from './messages'

/** What a page drawn once can show. Scripts also tell of colours, the selection and the like. */
const shownChanges = ['command', 'id', 'siblings', 'hidden', 'display', 'print', 'rect', 'readonly', 'value'] as const
const mostUpdates = 20_000

// Scripts may ask things, but while a document opens nobody is there to answer.
Object.assign(globalThis, { window: globalThis, alert: () => {}, confirm: () => false, prompt: () => null })

async function run({ events, ...data }: PdfScriptRequest): Promise<PdfScriptReply> {
  const updates: PdfScriptUpdate[] = []
  addEventListener('updatefromsandbox', (event) => {
    const { detail } = event as CustomEvent<Readonly<Record<string, unknown>>>
    const change = Object.fromEntries(shownChanges.filter((key) => key in detail).map((key) => [key, detail[key]]))
    // One more than allowed is enough to have the whole answer refused.
    if (Object.keys(change).some((key) => key !== 'id' && key !== 'siblings') && updates.length <= mostUpdates) {
      updates.push(change)
    }
  })
  const sandbox = await QuickJSSandbox(`${pdfDataUrl}wasm/`)
  sandbox.create(data)
  for (const name of events) sandbox.dispatchEvent({ id: 'doc', name })
  return { updates }
}

addEventListener('message', ({ data }: MessageEvent<PdfScriptRequest>) => {
  void run(data)
    .catch((error: unknown): PdfScriptReply => ({ error: error instanceof Error ? error.message : String(error) }))
    .then((reply) => postMessage(reply))
})
