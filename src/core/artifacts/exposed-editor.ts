/**
 * What the artifact host looks for on the interface that an editor component exposes. All of it is optional:
 *
 * - `isDirty()`, `exportFile(format, options)`, `saveFile(options)`, `newFile()`, `prepareClone(argument)`, `undo()`,
 *   `redo()`;
 * - a revision: `getRevision()`, else the `revision` of `getState()`, `getContext()`, `getSnapshot()` or
 *   `getDocument()`, on the interface itself or on its `api`, `ai` or `session`;
 * - `subscribe(listener)`, which answers an unsubscribe function;
 * - readiness: `ready` as a function of an abort signal, a promise or a flag; with a flag, `getLoadError()` tells a
 *   failure;
 * - AI commands: `api` or `ai` with `getCommandManifest()` or `getManifest()`, and `executeCommands(commands, options)`
 *   or `execute(commands, options)`.
 */
import type { ArtifactCommand, ArtifactRevision } from './session'
import { throwIfEditorTaskAborted, withEditorTaskAbort } from './task-scope'

type Method = (...args: readonly unknown[]) => unknown

/** The first of the named members that is a function, bound to its object. */
export function memberOf(owner: unknown, ...names: readonly string[]): Method | undefined {
  if (typeof owner !== 'object' || owner === null) return undefined
  for (const name of names) {
    const member = (owner as Record<string, unknown>)[name]
    if (typeof member === 'function') return (member as Method).bind(owner)
  }
  return undefined
}

function propertyOf(owner: object, name: string): unknown {
  return (owner as Record<string, unknown>)[name]
}

const stateReaders = ['getState', 'getContext', 'getSnapshot', 'getDocument']

/** An editor's revision; nothing when it keeps none, or can't say yet. */
export function probeEditorRevision(exposed: unknown): ArtifactRevision | undefined {
  if (typeof exposed !== 'object' || exposed === null) return undefined
  const owners = [() => exposed, ...['api', 'ai', 'session'].map((name) => () => propertyOf(exposed, name))]
  const readers = [
    (owner: unknown) => memberOf(owner, 'getRevision')?.(),
    (owner: unknown) => {
      const state = memberOf(owner, ...stateReaders)?.()
      return typeof state === 'object' && state !== null ? propertyOf(state, 'revision') : undefined
    },
  ]
  for (const read of readers) {
    for (const owner of owners) {
      try {
        const revision = read(owner())
        if (typeof revision === 'number' || typeof revision === 'string') return revision
      } catch {
        // An editor that is still loading may throw here: the next place is asked.
      }
    }
  }
  return undefined
}

/** Answers the unsubscribe function; nothing while the editor offers no notification. */
export function subscribeToEditor(exposed: object, notify: () => void): (() => void) | undefined {
  const unsubscribe = memberOf(exposed, 'subscribe')?.(notify)
  return typeof unsubscribe === 'function' ? (unsubscribe as () => void) : undefined
}

const readyInterval = 16

/** Waits until the editor has its document. An editor that doesn't speak of readiness is ready. */
export async function whenEditorReady(exposed: object, signal?: AbortSignal): Promise<void> {
  throwIfEditorTaskAborted(signal)
  const wait = memberOf(exposed, 'ready')
  const ready = wait ? wait(signal) : propertyOf(exposed, 'ready')
  if (typeof ready !== 'boolean') {
    await withEditorTaskAbort(Promise.resolve(ready), signal)
    return
  }
  while (wait ? wait(signal) === false : propertyOf(exposed, 'ready') === false) {
    const failure = memberOf(exposed, 'getLoadError')?.()
    if (failure) throw failure instanceof Error ? failure : new Error(String(failure))
    await withEditorTaskAbort(new Promise((resolve) => setTimeout(resolve, readyInterval)), signal)
  }
}

export interface EditorActions {
  manifest(): unknown
  run(commands: readonly ArtifactCommand[], options: Readonly<Record<string, unknown>>): unknown
}

/** The editor's AI commands; nothing while they are still being prepared. */
export function actionInterface(exposed: object): EditorActions | undefined {
  for (const owner of [propertyOf(exposed, 'api'), propertyOf(exposed, 'ai'), exposed]) {
    const manifest = memberOf(owner, 'getCommandManifest', 'getManifest')
    const run = memberOf(owner, 'executeCommands', 'execute')
    if (manifest && run) return { manifest, run }
  }
  return undefined
}
