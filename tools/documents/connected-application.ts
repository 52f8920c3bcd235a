import { type AiCommandInput, type AiManifest, createMemoryAiHost } from '@/core/ai'
import type { ArtifactPlugin, OpenArtifact } from '@/core/artifacts'
import { decodeBase64 } from '@/ooxml'
import { firstDifference } from './difference.mjs'
import type { DocumentKind } from './kind'
import { partingOf, type Parts, partsOf } from './saved-package'

/** A connected application with one open document. */
export interface Application {
  // oxlint-disable-next-line typescript/no-explicit-any -- each family answers in its own way
  read(command: AiCommandInput): Promise<any>
  // oxlint-disable-next-line typescript/no-explicit-any -- as above
  write(...commands: readonly AiCommandInput[]): Promise<any>
  readonly artifact: OpenArtifact
  /** Types of all commands that it has sent. */
  readonly sent: ReadonlySet<string>
}

export const picture = (content = DOT) => new Blob([decodeBase64(content)], { type: 'image/png' })
/** The address of a picture that the application brings along. */
export const picturePath = (content?: string) => URL.createObjectURL(picture(content))

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
export const OTHER_DOT =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/** An answer without what is the session's own, such as ids. `own` matches names of fields. */
export const withoutFields = (value: unknown, own: RegExp): unknown =>
  JSON.parse(JSON.stringify(value), (key, inner) => {
    if (own.test(key)) return undefined
    return typeof inner === 'string' && COLOUR.test(inner) ? inner.toLowerCase() : inner
  })

const COLOUR = /^#[\da-f]{6}$/i

/** What was told before and isn't any more. Files state what a new object leaves to the defaults. */
const lossOf = (before: unknown, after: unknown) => firstDifference(before, amongOf(after, before), ROUNDED)

function amongOf(value: unknown, known: unknown): unknown {
  if (Array.isArray(value) && Array.isArray(known)) return value.map((item, index) => amongOf(item, known[index]))
  if (!isRecord(value) || !isRecord(known)) return value
  const kept = Object.entries(value).filter(([key]) => known[key] !== undefined)
  return Object.fromEntries(kept.map(([key, inner]) => [key, amongOf(inner, known[key])]))
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** A change, or one with what has to be done before it. */
export type Example = AiCommandInput | readonly AiCommandInput[]

/**
 * Examples of all other changes on offer that ask for nothing but these fields, so that a new change mostly needs none of
 * its own.
 */
export async function plainExamples(
  read: Application['read'],
  known: readonly string[],
  fields: Readonly<Record<string, unknown>>,
): Promise<readonly AiCommandInput[]> {
  const { commands } = (await read({ type: 'manifest.get' })) as AiManifest
  const types = commands
    .filter(({ type, effect }) => effect === 'write' && !known.includes(type))
    .map(({ type }) => type)
  if (types.length === 0) return []
  const { commands: others } = await read({ type: 'manifest.get', types, format: 'json-schema' })
  return others.flatMap(({ type, schema = {}, inputSchema = schema }: any) => {
    const needed: readonly string[] = (inputSchema.required ?? []).filter((name: string) => name !== 'type')
    const isPlain = needed.every((name) => name in fields)
    return isPlain ? [{ type, ...Object.fromEntries(needed.map((name) => [name, fields[name]])) }] : []
  })
}

export interface EveryWriteOptions {
  readonly extensions: readonly string[]
  readonly kernels: readonly string[]
  readonly plugin: () => ArtifactPlugin
  /**
   * Adds one of everything to the document, and gives an example of each advertised change. Those whose fields all stand
   * in earlier examples need none.
   */
  readonly examples: (application: Application) => Promise<readonly Example[]>
  /** Changes that have nothing to do in such a document, or that need a host. */
  readonly except?: readonly string[]
  /** What readers see of the document; the same after it was saved and opened again. */
  readonly describe: (application: Application) => Promise<unknown>
}

const application = (artifact: OpenArtifact): Application => {
  const sent = new Set<string>()
  const run = async (commands: readonly AiCommandInput[], baseRevision?: number) => {
    for (const { type } of commands) sent.add(type)
    const request = { commands, ...(baseRevision !== undefined && { baseRevision }) }
    const identity = { executionIdentity: { actorId: 'AI Assistant' } }
    return (await artifact.execute!(request, identity)).result as { readonly values: readonly unknown[] }
  }
  return {
    artifact,
    sent,
    read: async (command) => (await run([command])).values[0],
    write: (...commands) => run(commands, artifact.getState().revision as number),
  }
}

/** Why an application that knows only the manifest would be at a loss after a wrong field or value. */
async function refusalGap(document: Application, command: AiCommandInput): Promise<string | undefined> {
  const { artifact, read, write } = document
  const { revision } = artifact.getState()
  const answerTo = (wrong: AiCommandInput) =>
    write(wrong).then(
      () => '',
      (error: Error) => error.message,
    )
  const answer = await answerTo({ ...command, nonsense: 1 })
  const { type: _, ...fields } = command
  if (!/nonsense.* Allowed/.test(answer) || !Object.keys(fields).every((name) => answer.includes(name)))
    return `an unknown field is answered by "${answer}"`
  const { commands } = await read({ type: 'manifest.get', types: [command.type] })
  // Some families write fields as text.
  const { schema = {}, inputSchema = schema } = commands[0]
  const properties = (inputSchema.properties ?? {}) as Readonly<Record<string, { readonly enum?: readonly unknown[] }>>
  for (const [name, { enum: allowed }] of Object.entries(properties)) {
    if (!allowed || name === 'type' || !(name in command)) continue
    const told = await answerTo({ ...command, [name]: 'nonsense' })
    if (!allowed.every((value) => told.includes(String(value)))) return `a wrong ${name} is answered by "${told}"`
  }
  return artifact.getState().revision === revision ? undefined : 'a refused change counts as one'
}

/** Files keep lengths in whole units of their own. */
const ROUNDED = 0.1
/** Each document is tried with half of the changes, one above this size with fewer. */
const LARGE = 100_000

/** Lists of styles and texts keep those that nobody uses any more. */
const GROWING = /^xl\/(?:styles|sharedStrings)\.xml$/

const partsIn = async (file: Blob) => partsOf(new Uint8Array(await file.arrayBuffer()))
const savedParts = async (artifact: OpenArtifact) => partsIn(await artifact.export())

/**
 * Proves on a real document that each change on offer changes it, is undone by one step, and leaves a file that opens
 * again with what was there.
 */
export function everyWrite({
  extensions,
  kernels,
  plugin,
  examples,
  except = [],
  describe,
}: EveryWriteOptions): DocumentKind {
  const open = async (source: Blob, fileName: string) => {
    const { aiResourceOptions } = createMemoryAiHost().servicesFor(fileName)
    const services = { aiResourceOptions: { ...aiResourceOptions, maxResponseBytes: 2 ** 28 } }
    return application(await plugin().open({ source, fileName } as never, { services } as never))
  }
  return {
    extensions,
    kernels,
    limits: { seconds: 600, megabytes: 4096 },
    open: (bytes, { name }) => open(new Blob([bytes]), name.split('/').at(-1)!),
    checks: {
      'every change on offer': async (document: Application, { name, effort = 1 }) => {
        const { artifact, write } = document
        const failures: string[] = []
        const given = await examples(document).catch((error: { readonly code?: string }) => {
          if (error.code === 'ReadOnly') return []
          throw error
        })
        // A protected document refuses all changes.
        if (given.length === 0) return
        const own = given.map((example) => [example].flat() as readonly AiCommandInput[])
        const known = [...document.sent, ...own.flat().map(({ type }) => type), ...except]
        const plain = await plainExamples(document.read, known, Object.assign({}, ...own.flat().toReversed()))
        const all = [...own, ...plain.map((example) => [example])]
        const furnished = await artifact.export()
        const reopened = await open(furnished, name.split('/').at(-1)!)
        const lost = lossOf(await describe(document), await describe(reopened))
        await reopened.artifact.close()
        if (lost) throw new Error(`what was added is read otherwise: ${lost}`)
        const stride = Math.ceil((2 * Math.max(1, furnished.size / LARGE)) / effort)
        const first = [...name].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % stride
        /** What would be saved now, if the last change left that. */
        let parts: Parts | undefined
        for (const steps of all.filter((_, index) => index % stride === first)) {
          const command = steps.at(-1)!
          const fail = (reason: string) => failures.push(`${JSON.stringify(command).slice(0, 300)}\n        ${reason}`)
          for (const step of steps.slice(0, -1)) await write(step)
          const gap = await refusalGap(document, command)
          if (gap) fail(gap)
          const before = steps.length === 1 && parts ? parts : await savedParts(artifact)
          parts = await tryChange(document, command, {
            before,
            fail,
            open: (file) => open(file, name.split('/').at(-1)!),
            describe,
          })
          for (const _ of steps.slice(0, -1)) await artifact.undo!()
          if (steps.length > 1) parts = undefined
        }
        const tried = new Set([...document.sent, ...all.flat().map(({ type }) => type), ...except])
        const manifest = artifact.getCommandManifest!() as AiManifest
        for (const { type, effect } of manifest.commands) {
          if (effect === 'write' && !tried.has(type)) failures.push(`${type} was not tried`)
        }
        if (failures.length > 0) throw new Error(`${failures.length} failures\n    ${failures.join('\n    ')}`)
      },
    },
  }
}

interface Trial {
  readonly before: Parts
  readonly fail: (reason: string) => void
  readonly open: (file: Blob) => Promise<Application>
  readonly describe: EveryWriteOptions['describe']
}

/** Gives what would be saved once the change was undone. */
async function tryChange(
  document: Application,
  command: AiCommandInput,
  { before, fail, open, describe }: Trial,
): Promise<Parts | undefined> {
  const { artifact, write } = document
  const { revision } = artifact.getState()
  try {
    await write(command)
  } catch (error) {
    return void fail(`refused: ${(error as Error).message}`)
  }
  if (artifact.getState().revision === revision) return void fail('changed nothing')
  try {
    const file = await artifact.export()
    if (!partingOf(before, await partsIn(file))) fail('is not in the file')
    const again = await open(file)
    const difference = lossOf(await describe(document), await describe(again))
    await again.artifact.close()
    if (difference) fail(`opened again: ${difference}`)
  } catch (error) {
    fail(`saved and opened again: ${(error as Error).message}`)
  }
  await artifact.undo!()
  const after = await savedParts(artifact)
  const left = partingOf(before, after, (name) => GROWING.test(name))
  if (left) fail(`undone: ${left}`)
  return after
}
