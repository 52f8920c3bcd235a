import { withEditorTaskAbort } from '@/core/artifacts'
import {
  announceStage,
  type DocumentSource,
  type OpeningWatch,
  readSourceBytes,
  resolveDocumentSource,
} from '@/core/host'
import { openWithMending } from '@/ooxml'
import type { PptxDocument } from '../model'
import { type KernelChoice, openPptxKernel } from './kernel'
import { PptxKernelSession } from './session'
import { validateEditorSessionSnapshot } from './snapshot'

export interface OpenPptxOptions extends KernelChoice, OpeningWatch {
  /** What the deck is called. */
  readonly id?: string
  /** Of a shared presentation, as `exportCollaborationState` gives it. */
  readonly state?: Uint8Array
}

export async function openPptxEditing(
  source: DocumentSource,
  { id = 'presentation.pptx', state, onStage, onProgress, ...choice }: OpenPptxOptions = {},
): Promise<PptxKernelSession> {
  const { signal } = choice
  const file = await resolveDocumentSource(source, {
    ...(signal && { signal }),
    ...(onStage && { onStage }),
    ...(onProgress && { onProgress }),
  })
  await announceStage('parsing', onStage)
  const bytes = await withEditorTaskAbort(readSourceBytes(file), signal)
  if (isJson(bytes)) return openStoredSession(bytes, choice)
  const { opened, mendedParts } = await openWithMending(
    bytes,
    async (readable) =>
      PptxKernelSession.openInSteps(await openPptxKernel(choice), readable, id, {
        ...(state && { state }),
        ...(signal && { signal }),
        onProgress: (share) => onStage?.('parsing', 100 * share),
      }),
    {
      lacksContent: (session) => session.peekDocument().slides.some(({ loadError }) => loadError !== undefined),
      close: (session) => session.dispose(),
    },
  )
  opened.mendedParts = mendedParts
  await announceStage('preparing', onStage)
  return opened
}

const isJson = (bytes: Uint8Array) => /^(?:\uFEFF)?\s*\{/.test(new TextDecoder().decode(bytes.subarray(0, 64)))

/** What an editor kept of a session, without the file that it began with: pictures of that file are missing. */
async function openStoredSession(bytes: Uint8Array, choice: KernelChoice): Promise<PptxKernelSession> {
  const snapshot: unknown = JSON.parse(new TextDecoder().decode(bytes))
  validateEditorSessionSnapshot(snapshot)
  const { baseDocument } = snapshot
  const session = PptxKernelSession.open(
    await openPptxKernel(choice),
    await writeModel(baseDocument, choice),
    baseDocument.id,
  )
  session.restore(snapshot)
  return session
}

async function writeModel(
  document: PptxDocument,
  choice: KernelChoice,
  language?: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const kernel = await openPptxKernel(choice)
  try {
    const properties = { created: new Date().toISOString(), ...(language !== undefined && { language }) }
    kernel.request({ op: 'setGeneratedProperties', properties })
    kernel.request({ op: 'openModel', document, generatedDocument: true })
    return kernel.save()
  } finally {
    kernel.close()
  }
}

/** The bytes of a presentation with one title slide, for people who read the language. */
export async function createPptx(choice: KernelChoice = {}, language?: string): Promise<Uint8Array<ArrayBuffer>> {
  const empty: PptxDocument = { id: 'new', version: 1, slideSize: { width: 1280, height: 720 }, slides: [] }
  const session = PptxKernelSession.open(await openPptxKernel(choice), await writeModel(empty, choice, language), 'new')
  try {
    const [layout] = session.peekDocument().layouts ?? []
    const plan = session.planEditorActions([{ type: 'createSlide', ...(layout && { layoutId: layout.id }) }])
    session.apply(plan.transaction)
    return session.saveBytes().bytes
  } finally {
    session.dispose()
  }
}
