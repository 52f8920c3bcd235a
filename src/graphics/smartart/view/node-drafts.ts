import { onScopeDispose, reactive } from 'vue'

/** So long after the last letter a text counts as written. */
const PAUSE_MS = 600

/** Texts that are being typed and haven't reached the diagram yet. */
export function useNodeDrafts(write: (nodeId: string, text: string) => void) {
  const drafts = reactive(new Map<string, string>())
  let timer: ReturnType<typeof setTimeout> | undefined

  function flushDrafts() {
    clearTimeout(timer)
    const written = [...drafts]
    drafts.clear()
    for (const [nodeId, text] of written) write(nodeId, text)
  }
  onScopeDispose(() => clearTimeout(timer))
  return {
    flushDrafts,
    textOf: (nodeId: string, text: string) => drafts.get(nodeId) ?? text,
    draft(nodeId: string, text: string) {
      drafts.set(nodeId, text)
      clearTimeout(timer)
      timer = setTimeout(flushDrafts, PAUSE_MS)
    },
  }
}
