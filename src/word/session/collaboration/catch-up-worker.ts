/*
 * Runs one catch-up in a worker with a fresh editor and posts the result, transferring the state's
 * ArrayBuffer rather than copying it.
 */
import { WordEditorController } from '../controller'
import { type CatchUpRequest, runCatchUp } from './catch-up'

/** Answers one request and ends. */
self.onmessage = async ({ data }: MessageEvent<CatchUpRequest>) => {
  const result = await runCatchUp(() => new WordEditorController(), data)
  const state = result.outcome.ok ? result.outcome.value.base.state.buffer : undefined
  self.postMessage(result, state instanceof ArrayBuffer ? { transfer: [state] } : {})
  self.close()
}
