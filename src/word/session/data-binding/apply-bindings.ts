/*
 * Asks a data provider for the values of all bound content controls, converts them one after
 * another and writes them in a single transaction. The snapshot taken at the start fixes the
 * controls and the revision for the whole run. Each bound control ends up with a queued command, a
 * diagnostic, or both, and the document's controls aren't filled until the loop is over. An abort
 * is thrown to the caller, while provider failures and unusable values come back as diagnostics.
 */
import {
  type ContentControl,
  type ContentControlBinding,
  type DocxCommand,
  throwIfAborted,
  WordEditorError,
} from '@/word/model'
import type { WordMediaAsset } from '../media/media-asset'
import type { TransactionOptions, WordEditorSnapshot, WordTransaction } from '../model'
import { convertBindingValue, matchesBindingCondition } from './binding-values'

export interface BindingRequest {
  readonly control: ContentControl
  readonly binding: ContentControlBinding
}

export interface BindingAnswer {
  readonly controlId: string
  readonly value: unknown
}

/** Where a host keeps the data that documents are filled with. */
export interface BindingDataProvider {
  /**
   * May answer at once, by a promise, or piece by piece. Answers are matched by `controlId`, so
   * their order doesn't matter and controls may be left out.
   */
  resolve(
    requests: readonly BindingRequest[],
    options: { readonly signal?: AbortSignal; readonly documentRevision: number },
  ): readonly BindingAnswer[] | Promise<readonly BindingAnswer[]> | AsyncIterable<BindingAnswer>
}

/** Why a control wasn't filled. Values of sensitive bindings never stand in the message. */
export interface BindingDiagnostic {
  readonly controlId: string
  readonly key?: string
  readonly code: 'missing-binding' | 'missing-value' | 'condition-false' | 'invalid-value' | 'provider-error'
  readonly message: string
  readonly sensitive: boolean
}

export interface ApplyBindingsOptions {
  /**
   * Checked at the start, before each bound control and before the transaction; it is also handed
   * to the provider and to picture registration.
   */
  readonly signal?: AbortSignal
  /** What becomes of a control that the provider has no value for. */
  readonly missing?: 'keep' | 'clear' | 'error'
  readonly locale?: string
  readonly onProgress?: (progress: {
    readonly completed: number
    readonly total: number
    readonly controlId: string
  }) => void
  readonly transaction?: TransactionOptions
}

export interface AppliedBindings {
  /**
   * Controls for which a command was queued, including those that were emptied because of a false
   * condition or `missing: 'clear'`.
   */
  readonly appliedControlIds: readonly string[]
  readonly diagnostics: readonly BindingDiagnostic[]
  /** Null when there was nothing to write. */
  readonly transaction: WordTransaction | null
}

interface BindingEditor {
  getSnapshot(): WordEditorSnapshot
  registerMediaAsset(
    picture: Blob,
    options?: { readonly fileName?: string; readonly signal?: AbortSignal },
  ): Promise<WordMediaAsset>
  transact(commands: readonly DocxCommand[], options?: TransactionOptions): WordTransaction
}

/**
 * Brings the kinds of answer to one list. An array or a promise of one is returned as it stands,
 * because an async function unwraps promises itself.
 */
async function collect(answers: ReturnType<BindingDataProvider['resolve']>): Promise<readonly BindingAnswer[]> {
  if (!(Symbol.asyncIterator in answers)) return answers
  const all: BindingAnswer[] = []
  // If the iteration fails partway, the answers gathered so far are dropped and the caller treats
  // it as a failure of the whole provider.
  for await (const answer of answers) all.push(answer)
  return all
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** Fills the content controls that are bound to data, all in one transaction. */
export async function applyContentControlBindings(
  editor: BindingEditor,
  provider: BindingDataProvider,
  options: ApplyBindingsOptions = {},
): Promise<AppliedBindings> {
  const { signal, missing = 'keep', locale = 'en-US', onProgress, transaction } = options
  const operation = 'Content-control data binding'
  throwIfAborted(signal, operation)
  const { document, revision } = editor.getSnapshot()
  const bound = document.contentControls.flatMap((control): BindingRequest[] => {
    return control.binding ? [{ control, binding: control.binding }] : []
  })
  const diagnostics = document.contentControls
    .filter(({ binding }) => !binding)
    .map(({ id }): BindingDiagnostic => ({
      controlId: id,
      code: 'missing-binding',
      message: 'The content control has no data binding.',
      sensitive: false,
    }))
  // Without bound controls the provider isn't asked at all.
  if (bound.length === 0) return { appliedControlIds: [], diagnostics, transaction: null }

  // Takes both wordings and picks by the binding's `sensitive` flag, so each caller must supply a
  // `hidden` text that quotes no value. The key and the flag themselves stay in the diagnostic.
  const diagnose = (
    { control, binding: { key, sensitive = false } }: BindingRequest,
    code: BindingDiagnostic['code'],
    hidden: string,
    message: string,
  ): BindingDiagnostic => ({
    controlId: control.id,
    ...(key !== undefined && { key }),
    code,
    message: sensitive ? hidden : message,
    sensitive,
  })
  let answers: ReadonlyMap<string, unknown>
  try {
    // The call stands inside the `try`, so a provider that throws at once is handled like one
    // whose promise rejects.
    const resolved = await collect(provider.resolve(bound, { documentRevision: revision, ...(signal && { signal }) }))
    // If a control is answered twice, the later value wins. Answers for ids that aren't bound are
    // never looked up.
    answers = new Map(resolved.map(({ controlId, value }) => [controlId, value]))
  } catch (error) {
    // An abort must not be reported as a provider failure, so it goes on to the caller.
    if (signal?.aborted) throw error
    const failures = bound.map((request) => {
      const message = `The data provider failed for ${request.binding.key}: ${messageOf(error)}`
      return diagnose(request, 'provider-error', 'The sensitive data provider failed.', message)
    })
    return { appliedControlIds: [], diagnostics: failures, transaction: null }
  }

  // Commands are only gathered here. An abort or a `NotFound` error during the loop therefore
  // leaves the controls' content as it was.
  const commands: DocxCommand<'contentControl.data.set'>[] = []
  const write = (id: string, values: DocxCommand<'contentControl.data.set'>['values']) =>
    commands.push({ type: 'contentControl.data.set', id, values })
  for (const [index, request] of bound.entries()) {
    throwIfAborted(signal, operation)
    const { control, binding } = request
    const value = answers.get(control.id)
    // Undefined, null and an empty array count as missing. An empty string, 0 and `false` are
    // values and go on to the condition and the conversion.
    if (value === undefined || value === null || (Array.isArray(value) && value.length === 0)) {
      const message = `No value was returned for ${binding.key}.`
      diagnostics.push(diagnose(request, 'missing-value', 'A sensitive binding has no value.', message))
      if (missing === 'error') throw new WordEditorError('NotFound', message)
      // With `keep`, no command is queued, so the control keeps its content and its id stays out
      // of `appliedControlIds`.
      if (missing === 'clear') write(control.id, [{ kind: 'empty' }])
      continue
    }
    if (!matchesBindingCondition(value, binding)) {
      const message = `The condition for ${binding.key} evaluated to false.`
      diagnostics.push(diagnose(request, 'condition-false', message, message))
      // A false condition empties the control whatever `missing` says, because here a value did
      // arrive.
      write(control.id, [{ kind: 'empty' }])
      continue
    }
    try {
      // Just a repeating region spreads an array: `['Ann', 'Bo']` becomes two values there.
      // Elsewhere the array stays one value, as rich text needs for its list of paragraphs.
      const values: readonly unknown[] = binding.region === 'repeating' && Array.isArray(value) ? value : [value]
      const converted = []
      for (const one of values) {
        converted.push(
          await convertBindingValue(one, binding, locale, async ({ blob, fileName }) => {
            const settings = { ...(fileName !== undefined && { fileName }), ...(signal && { signal }) }
            return (await editor.registerMediaAsset(blob, settings)).id
          }),
        )
      }
      // Reached when every entry has been converted. One bad entry in a repeating region thus
      // leaves the whole control unwritten instead of half filled.
      write(control.id, converted)
    } catch (error) {
      // Registering a picture can fail because of the abort, which then must end the run and not
      // count as an invalid value.
      if (signal?.aborted) throw error
      const hidden = 'A sensitive binding returned an invalid value.'
      diagnostics.push(diagnose(request, 'invalid-value', hidden, messageOf(error)))
    }
    onProgress?.({ completed: index + 1, total: bound.length, controlId: control.id })
  }
  throwIfAborted(signal, operation)
  // The transaction names the revision read at the start, since the document may have changed
  // during the awaits. The caller's `transaction` options are spread last and can replace both
  // `baseRevision` and `source`.
  return {
    appliedControlIds: commands.map(({ id }) => id),
    diagnostics,
    transaction:
      commands.length > 0
        ? editor.transact(commands, { baseRevision: revision, source: 'system', ...transaction })
        : null,
  }
}
