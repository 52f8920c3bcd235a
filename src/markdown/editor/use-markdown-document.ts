import { computed, onScopeDispose, shallowRef } from 'vue'
import { createEditorTaskScope } from '@/core/artifacts'
import type {
  ApplyOptions,
  MarkdownAction,
  MarkdownParserOptions,
  MarkdownSelection,
  MarkdownSnapshot,
  MarkdownStructure,
} from '../model'
import { StructureReader } from '../preview/structure-reader'
import { MarkdownEditorSession, type MarkdownChangeRecord } from '../session/session'
import type { MarkdownSource } from '../session/source'

/** After so much quiet, outline and preview follow the text. */
const quietTime = 200
/** While somebody types on, they follow it this often, or a tenth of the time is spent on reading a long one. */
const followTime = 600

export interface MarkdownDocumentOptions {
  readonly readonly: boolean
  readonly parserOptions: () => MarkdownParserOptions
  onChange(record: MarkdownChangeRecord, before: MarkdownSnapshot): void
  onError(error: unknown): void
  /** The file is damaged, and what can be read of it is about to be shown. */
  onDamage(): void
}

/** The document of one editor: its session, what is saved of it, and its structure as it was read last. */
export function useMarkdownDocument(options: MarkdownDocumentOptions) {
  const session = new MarkdownEditorSession({
    readonly: options.readonly,
    // Replacing a word everywhere, or moving a long list in, is one step of many edits.
    maxActionsPerTransaction: Number.MAX_SAFE_INTEGER,
  })
  const document = shallowRef(session.getDocument())
  const selection = shallowRef(session.getSelection())
  const structure = shallowRef<{ readonly source: string; readonly structure: MarkdownStructure }>()
  const loading = shallowRef(false)
  const loadError = shallowRef<Error>()
  /** The file's text, or the revision at which it was written. */
  const baseline = shallowRef({ revision: 0, content: '' })
  const loads = createEditorTaskScope()
  const reader = new StructureReader()
  let lastLoad = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  /** When what isn't read yet was typed. */
  let unreadSince: number | undefined
  let readingTime = 0

  session.subscribe((record) => {
    const before = document.value
    document.value = record.document
    selection.value = record.selection
    if (record.origin === 'open') void readStructure()
    else readStructureSoon()
    options.onChange(record, before)
  })
  onScopeDispose(() => {
    clearTimeout(timer)
    loads.dispose()
    reader.dispose()
    session.dispose()
  })

  function readStructureSoon() {
    clearTimeout(timer)
    const now = performance.now()
    unreadSince ??= now
    const latest = unreadSince + Math.max(followTime, 10 * readingTime)
    timer = setTimeout(readStructure, Math.min(quietTime, latest - now))
  }

  async function readStructure() {
    clearTimeout(timer)
    unreadSince = undefined
    const begun = performance.now()
    const source = session.getDocument().content
    try {
      await reader.read(source, options.parserOptions(), (found) => (structure.value = { source, structure: found }))
      readingTime = performance.now() - begun
    } catch (error) {
      options.onError(error)
    }
  }

  /** Comparing whole texts waits until their lengths agree, and happens once for each revision. */
  const isDirty = computed(() => {
    const current = document.value
    const saved = baseline.value
    if (current.revision === saved.revision) return false
    return current.length !== saved.content.length || current.content !== saved.content
  })

  /** The document goes on from there when it was changed meanwhile. */
  const markSaved = (saved: { readonly generation: number; readonly content: string }) =>
    (baseline.value = { revision: saved.generation, content: saved.content })

  async function open(source: MarkdownSource) {
    const signal = loads.begin()
    const load = ++lastLoad
    loading.value = true
    loadError.value = undefined
    try {
      if (typeof source === 'string' && source === session.getDocument().content) {
        await session.ready()
        if (!structure.value) await readStructure()
      } else await session.open(source, { signal, onDamage: options.onDamage })
      if (load === lastLoad) markSaved({ generation: document.value.revision, content: document.value.content })
      return session.getDocument()
    } catch (error) {
      const failure = error instanceof Error ? error : new Error(String(error))
      if (load === lastLoad) {
        loadError.value = failure
        options.onError(failure)
      }
      throw failure
    } finally {
      if (load === lastLoad) loading.value = false
    }
  }

  return {
    session,
    document,
    selection,
    structure,
    loading,
    loadError,
    isDirty,
    savedContent: computed(() => baseline.value.content),
    markSaved,
    open,
    readStructure,
    select(next: Partial<MarkdownSelection>) {
      selection.value = session.setSelection(next)
      return selection.value
    },
    /** One undoable step of the user. */
    apply: (actions: MarkdownAction | readonly MarkdownAction[], applyOptions: ApplyOptions = {}) =>
      session.apply(actions, { origin: 'user', ...applyOptions }),
  }
}

export type MarkdownDocumentState = ReturnType<typeof useMarkdownDocument>
