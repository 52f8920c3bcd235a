import { editorTaskAbortError, throwIfEditorTaskAborted } from '@/core/artifacts'
import { OfficeKernelError } from './error'

/** A failure as it travels between threads, which would drop its code. */
interface SentFailure {
  readonly message: string
  readonly code?: string
  readonly details?: Readonly<Record<string, unknown>>
}
type Reply<Answer> = { readonly answer: Answer } | { readonly failure: SentFailure }

/**
 * Long work, done in a worker of its own so that the page stays alive; aborting ends it. Where no worker starts, the page
 * does the work itself. Requests and answers are copied, so they are plain data.
 */
export async function runOffPage<Request, Answer>(
  startWorker: () => Worker,
  work: (request: Request) => Promise<Answer>,
  request: Request,
  signal?: AbortSignal,
): Promise<Answer> {
  throwIfEditorTaskAborted(signal)
  if (typeof Worker !== 'function') return work(request)
  const worker = startWorker()
  let abort = () => {}
  try {
    const reply = await new Promise<Reply<Answer> | undefined>((resolve, reject) => {
      abort = () => reject(editorTaskAbortError(signal!))
      signal?.addEventListener('abort', abort)
      worker.addEventListener('message', ({ data }: MessageEvent<Reply<Answer>>) => resolve(data))
      // Its work catches what it throws: the worker itself couldn't start.
      worker.addEventListener('error', (event) => {
        event.preventDefault()
        resolve(undefined)
      })
      worker.postMessage(request)
    })
    if (!reply) return await work(request)
    if ('answer' in reply) return reply.answer
    const { code, message, details } = reply.failure
    throw code === undefined ? new Error(message) : new OfficeKernelError(code, message, details)
  } finally {
    signal?.removeEventListener('abort', abort)
    worker.terminate()
  }
}

/** The worker's side: does the one piece of work that it is started for. */
export function workOffPage<Request, Answer>(work: (request: Request) => Promise<Answer>): void {
  const reply = (data: Reply<Answer>) => postMessage(data)
  addEventListener('message', ({ data }: MessageEvent<Request>) => {
    work(data).then(
      (answer) => reply({ answer }),
      (error: unknown) => {
        const { code, details } = error as Partial<OfficeKernelError>
        const message = error instanceof Error ? error.message : String(error)
        reply({ failure: { message, ...(typeof code === 'string' && { code, details }) } })
      },
    )
  })
}
