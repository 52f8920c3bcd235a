/*
 * Runs a small line editor in a page through everything between an AI application and a document:
 * registry, agent link, command service and an in-memory host. `openWorkspace` mounts the editor
 * as a Vue app, hands what it exposes to the registry and then talks to it through the link.
 * Writes end in the editor's `change`, which sets the lines and the revision that later requests
 * must name. The steps of the long test therefore build on each other and can't be reordered
 * without new revision numbers. The last tests send a hundred writes without waiting in between.
 */
import { createApp, defineComponent, h, shallowRef, type App } from 'vue'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import {
  AiCommandService,
  aiReadCommand,
  aiWriteCommand,
  createMemoryAiHost,
  type AiContentTransferStore,
  type AiResourceDescriptor,
  type AiResourceOptions,
} from '@/core/ai'
import { AgentLink, type AgentAnswer, type AgentRequest } from './agent-link'
import type { EditorBindingContext, FormatContribution } from './contributions'
import { createEditorAdapter } from './editor-adapter'
import type { ArtifactFormatManifest } from './format-registry'
import { UiArtifactFormatRegistry } from './ui-format-registry'

/** A small editor of text lines, as any format brings one. */
const NoteEditor = defineComponent({
  props: {
    source: Blob,
    readonly: Boolean,
    resourceOptions: { type: Object as () => AiResourceOptions, required: true },
    transferStore: { type: Object as () => AiContentTransferStore, required: true },
  },
  setup(props, { expose }) {
    const lines = shallowRef<readonly string[]>([])
    let revision = 0
    const listeners = new Set<() => void>()
    // Takes a new array each time, because a `shallowRef` does not notice a change inside the old
    // one. The revision rises before the listeners run, so they read the new number.
    const change = (next: readonly string[]) => {
      lines.value = next
      revision++
      for (const listener of listeners) listener()
      return { revision }
    }
    const api = new AiCommandService({
      label: 'Note',
      editorKind: 'note',
      version: 1,
      readingStrategy: 'Read the lines.',
      limits: { maxCommands: 20 },
      isReadOnly: () => props.readonly,
      getRevision: () => revision,
      getContext: () => ({ format: 'note', revision, lineCount: lines.value.length }),
      commands: [
        aiReadCommand('lines.get', { title: 'Get lines', description: 'Read all lines.', run: () => lines.value }),
        aiWriteCommand('line.add', {
          title: 'Add line',
          description: 'Add a line at the end.',
          required: { text: { type: 'string', description: 'The line.' } },
        }),
      ],
      // All commands of one request become a single change: three added lines raise the revision
      // by one, not by three.
      write: (commands) => change([...lines.value, ...commands.map(({ text }) => text as string)]),
      resourceOptions: props.resourceOptions,
      transfer: {
        store: props.transferStore,
        adapter: {
          capture: () => ({ payload: { plainText: lines.value.join('\n') } }),
          accept: () => ['text/plain'],
          // Text of three lines is also one change. Spreading the result of `change` puts the new
          // revision into the answer.
          insert: ({ plainText }) => ({ inserted: true, ...change([...lines.value, ...plainText.split('\n')]) }),
        },
      },
    })
    // Sets the lines without `change`, so a document just opened has revision 0 and is not dirty.
    // Splitting an empty text would give one empty line, hence the check.
    const load = async () => {
      const text = (await props.source?.text()) ?? ''
      lines.value = text ? text.split('\n') : []
    }
    expose({
      api,
      ready: load(),
      // A function, since `revision` is a plain variable and exposing its value would fix it at 0.
      getRevision: () => revision,
      isDirty: () => revision > 0,
      exportFile: async () => new Blob([lines.value.join('\n')], { type: 'text/plain' }),
      // Adds the listener and answers the function that removes it.
      subscribe: (listener: () => void) => (listeners.add(listener), () => listeners.delete(listener)),
    })
    return () =>
      h(
        'ol',
        lines.value.map((line) => h('li', line)),
      )
  },
})

const manifest: ArtifactFormatManifest = {
  id: 'note',
  label: 'Note',
  extensions: ['note'],
  mimeTypes: [],
  capabilities: { edit: true, 'ai-read': true, 'ai-write': true },
}

const noteFormat: FormatContribution = {
  plugin: { manifest, open: () => Promise.reject(new Error('A note opens in its editor.')) },
  createBinding: ({ source, readonly, services }) => ({
    component: NoteEditor,
    props: { source, readonly, resourceOptions: services.aiResourceOptions, transferStore: services.aiContentTransfer },
  }),
  adaptExposed: (exposed, { readonly }) => createEditorAdapter(manifest, exposed, { readonly }),
}

const apps: App[] = []
// Other tests may have left something there.
beforeEach(() => document.body.replaceChildren())
afterEach(() => {
  // `splice(0)` empties the list as it hands it over, so no app is unmounted again after the next
  // test.
  for (const app of apps.splice(0)) app.unmount()
  document.body.replaceChildren()
})

/** What the workspace does for each tab, with documents saved into a map. */
function openWorkspace() {
  const formats = new UiArtifactFormatRegistry([noteFormat])
  const link = new AgentLink(formats)
  const saved = new Map<string, string>()
  // Saving takes the text from the engine's export, so what is saved can later be compared with an
  // export.
  const host = createMemoryAiHost({
    saveDocument: async (artifactId) => saved.set(artifactId, await (await formats.engine.export(artifactId)).text()),
  })
  const open = async (artifactId: string, text: string, aiOptions: AiResourceOptions = {}) => {
    // The host's resource options are taken out to be merged with those of the test, which win,
    // such as a `maxResponseBytes` of 4096.
    const { aiResourceOptions, ...services } = host.servicesFor(artifactId)
    const context: EditorBindingContext = {
      artifactId,
      fileName: `${artifactId}.note`,
      source: new Blob([text]),
      role: 'editor',
      readonly: false,
      headerMode: 'compact',
      ribbonMode: 'desktop',
      services: { ...services, aiResourceOptions: { ...aiResourceOptions, ...aiOptions } },
    }
    const { component, props } = formats.require('note').createBinding(context)
    let exposed: unknown
    const app = createApp({
      // Vue calls such a ref with null when the component goes away; `??=` keeps the first
      // instance.
      render: () => h(component, { ...props, ref: (instance: unknown) => (exposed ??= instance) }),
    })
    apps.push(app)
    // Each document gets a `main` of its own, so the first one opened is `main:first-child` and
    // the last one `main:last-child`. Mounting is synchronous, so `exposed` is set when the
    // registry needs it on the next line.
    app.mount(document.body.appendChild(document.createElement('main')))
    formats.mount('note', context, exposed)
    return value(await link.getContext(artifactId))
  }
  return { formats, link, saved, open }
}

/**
 * Turns a refusal into an exception, so a test stops at the step that was refused and shows its
 * code.
 */
function value<T>(answer: AgentAnswer<T>): T {
  if (!answer.ok) throw new Error(`${answer.error.code}: ${answer.error.message}`)
  return answer.value
}

const line = (text: string) => ({ type: 'line.add', text })
const read: AgentRequest = { commands: [{ type: 'lines.get' }] }

it('takes a document the whole way, from opening to closing', async () => {
  const { formats, link, saved, open } = openWorkspace()
  const { manifest: commands, sessionEpoch, state } = await open('a', 'one', { maxResponseBytes: 4096 })
  await open('b', '')
  expect([sessionEpoch, state.revision, document.querySelector('li')?.textContent]).toEqual([1, 0, 'one'])
  expect(commands).toMatchObject({
    access: 'readWrite',
    commands: expect.arrayContaining([expect.objectContaining({ type: 'line.add' })]),
  })
  const run = async (id: string, request: AgentRequest) => value(await link.execute(id, request))

  // Read and write, the same write twice, and one that comes too late.
  expect(await run('a', read)).toMatchObject({ result: { values: [['one']] }, noop: true })
  // Names revision 0 and carries an operation id, by which a repetition can be recognised.
  const write: AgentRequest = { commands: [line('two')], baseRevision: 0, operationId: 'add-two', sessionEpoch }
  expect(await run('a', write)).toMatchObject({ revision: 1, wrote: true })
  // Revision 0 is out of date by now, yet the repeated id brings the first answer again and adds
  // no second line.
  expect(await run('a', write)).toMatchObject({ revision: 1, wrote: true })
  // The same write under a new id counts as a new one. It names revision 0 while the document is
  // at 1, so it conflicts, and the details give the revision to go on from.
  expect(await link.execute('a', { ...write, operationId: 'late' })).toMatchObject({
    error: { code: 'RevisionConflict', retryable: true, details: { commandIndex: 0, revision: 1 } },
  })
  // Nobody would hear that this is only to be tried out.
  expect(await link.execute('a', { ...write, dryRun: true } as AgentRequest)).toMatchObject({
    error: { code: 'InvalidRequest', message: expect.stringContaining('dryRun') },
  })
  // Whoever is refused knows that nothing was written.
  const refused = [{ sessionEpoch: 7 }, { baseRevision: undefined }, { actorId: 'me' }, { commands: 'line.add' }]
  const answers = await Promise.all(
    refused.map((fields) => link.execute('a', { ...write, operationId: 'refused', ...fields } as AgentRequest)),
  )
  expect(answers.map((answer) => (answer.ok ? [] : [answer.error.code, answer.error.details]))).toEqual([
    ['SessionEpochMismatch', { sessionEpoch, commitState: 'unchanged' }],
    ['RevisionRequired', { commitState: 'unchanged' }],
    ['InvalidRequest', { commitState: 'unchanged' }],
    ['InvalidRequest', { commitState: 'unchanged' }],
  ])
  // Vue renders after the change, so the page is polled. Two items also show that neither the
  // repetition nor the refused writes added a line.
  await expect.poll(() => document.querySelectorAll('main:first-child li').length).toBe(2)

  // An answer that is too long comes as a resource.
  await run('a', { commands: [line('long '.repeat(2000))], baseRevision: 1 })
  const summary = (await run('a', read)).result as { delivery: string; fullContent: AiResourceDescriptor }
  expect(summary).toMatchObject({ delivery: 'resource', fullContent: { kind: 'handle', extension: 'json' } })
  const { handle } = summary.fullContent as { handle: string }
  // The handle means something only to the commands; materializing it gives a path that the page
  // can fetch.
  const written = await run('a', { commands: [{ type: 'resource.materialize', handle }] })
  const [{ path }] = (written.result as { values: [{ path: string }] }).values
  expect(await (await fetch(path)).json()).toMatchObject({ values: [['one', 'two', expect.stringMatching(/^long/)]] })

  // Content moves into the other document.
  const captured = await run('a', { commands: [{ type: 'content.transfer.capture', baseRevision: 2 }] })
  const [capture] = (captured.result as { values: [{ handle: string }] }).values
  await run('b', { commands: [{ type: 'content.transfer.insert', handle: capture.handle }], baseRevision: 0 })
  // `b` was empty, so its three items are the lines of `a`, inserted as one change that takes it
  // to revision 1.
  expect(document.querySelectorAll('main:last-child li')).toHaveLength(3)

  // Saved, exported, closed.
  const kept = await run('b', { commands: [{ type: 'document.save' }], baseRevision: 1 })
  // Saving stores the document but does not count as a write, so the revision stays at 1.
  expect(kept).toMatchObject({ result: { persistence: { persisted: true } }, wrote: false, revision: 1 })
  expect(await (await formats.engine.export('b')).text()).toBe(saved.get('b'))
  expect(saved.get('b')).toMatch(/^one\ntwo\nlong/)
  // Ends only the session. The Vue app stays on the page until the cleanup, but the link no longer
  // reaches it.
  formats.unmount('b')
  expect(await link.execute('b', read)).toMatchObject({ error: { code: 'ArtifactNotOpen' } })
  expect(await link.getContext('b')).toMatchObject({ error: { code: 'ArtifactNotOpen' } })
})

describe('a hundred writes at once', () => {
  // Calls `execute` for all requests before any answer is awaited. The operation ids depend on the
  // index alone, so a second `send` repeats the first if the revisions are the same too.
  const send = (link: AgentLink, revisionOf: (index: number) => number) => {
    const requests = Array.from({ length: 100 }, (_, index): AgentRequest => ({
      commands: [line(`${index}`)],
      baseRevision: revisionOf(index),
      operationId: `write-${index}`,
    }))
    return Promise.all(requests.map((request) => link.execute('a', request)))
  }
  const text = async ({ formats }: ReturnType<typeof openWorkspace>) => (await formats.engine.export('a')).text()

  it('all succeed in order when each names the revision that the one before it leaves', async () => {
    const workspace = openWorkspace()
    await workspace.open('a', '')
    // Write 0 names revision 0 and leaves 1, write 99 names 99 and leaves 100. That works only if
    // the writes are carried out one by one in the order of the calls.
    const answers = await send(workspace.link, (index) => index)
    expect(answers.map((answer) => answer.ok && answer.value.revision)).toEqual(answers.map((_, index) => index + 1))
    const lines = answers.map((_, index) => `${index}`).join('\n')
    expect(await text(workspace)).toBe(lines)
    // Sent again, each write gets its earlier answer, and the text does not grow.
    expect(await send(workspace.link, (index) => index)).toEqual(answers)
    expect(await text(workspace)).toBe(lines)
  })

  it('give one success when all name the same revision', async () => {
    const workspace = openWorkspace()
    await workspace.open('a', '')
    // In the second round `write-0` is a repetition and gets its success again, while the other 99
    // still name revision 0 and conflict with 1. The text stays `0` both times.
    for (const _attempt of [1, 2]) {
      const answers = await send(workspace.link, () => 0)
      expect(answers.map((answer) => (answer.ok ? 'written' : answer.error.code))).toEqual([
        'written',
        ...Array.from({ length: 99 }, () => 'RevisionConflict'),
      ])
      expect(await text(workspace)).toBe('0')
    }
  })
})
