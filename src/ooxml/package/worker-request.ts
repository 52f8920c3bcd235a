/**
 * Starts a worker, posts one message to it and gives the data of its first reply. The worker is ended with the request,
 * whatever its outcome. Without a time limit the request waits as long as the worker takes.
 */
export function runWorkerRequest<Reply>(
  startWorker: () => Worker,
  message: unknown,
  label = 'Worker',
  { timeoutMs }: { readonly timeoutMs?: number } = {},
): Promise<Reply> {
  return new Promise((resolve, reject) => {
    if (timeoutMs !== undefined && !(timeoutMs > 0 && Number.isFinite(timeoutMs))) {
      throw new RangeError('Worker request timeout must be a positive finite number')
    }
    const worker = startWorker()
    const timer =
      timeoutMs === undefined ? undefined : setTimeout(() => fail(`${label} timed out after ${timeoutMs}ms`), timeoutMs)
    const end = () => {
      clearTimeout(timer)
      worker.terminate()
    }
    const fail = (reason: string) => {
      end()
      reject(new Error(reason))
    }
    worker.addEventListener('message', ({ data }: MessageEvent<Reply>) => {
      end()
      resolve(data)
    })
    worker.addEventListener('error', (event) => fail(`${label} error: ${describeWorkerError(event)}`))
    worker.addEventListener('messageerror', () => fail(`${label} error: reply could not be deserialized`))
    try {
      worker.postMessage(message)
    } catch (error) {
      end()
      throw error
    }
  })
}

function describeWorkerError({ message, filename, lineno }: ErrorEvent): string {
  const known = [message, filename, lineno ? `line ${lineno}` : ''].filter(Boolean)
  return known.join(' · ') || 'module load failed (see worker console)'
}
