import { shallowRef, type ShallowRef } from 'vue'
import { type EditorI18nHolder, failureText, type TextKey } from '@/ui/base'
import { type useEditorDialogs } from '@/ui/controls'
import type { StatusBarItem } from '@/ui/shell'
import type { DocxCommand, SemanticWriteIntent } from '@/word/model'
import type { TransactionOptions, WordTransaction } from '@/word/session'
import { holderName } from '../coauthoring/presence-store'
import type { DocxUser } from '../editor-props'

export interface WriteOptions extends TransactionOptions {
  /** Records the change without marking it as a tracked one. */
  readonly untracked?: boolean
}

/** Takes commands and intents for the open document; refusals are thrown. */
export interface WordWritePort {
  dispatchCommand(command: DocxCommand, options?: WriteOptions): WordTransaction
  dispatchCommands(commands: readonly DocxCommand[], options?: WriteOptions): WordTransaction
  dispatchMany(intents: readonly SemanticWriteIntent[], options?: WriteOptions): WordTransaction
}

/** The one way in which the editor changes its document. */
export interface WriteDispatch {
  /** Why the last write was refused; nothing after the next one that went through. */
  readonly writeRefusalStatus: Readonly<ShallowRef<StatusBarItem | undefined>>
  /** Nothing waits for others any more. */
  endWaiting(): void
  /** Says that an edit met locked contents, which are named. */
  tellLocked(name: string): void
  /** Names the person who edits, unless the write has another source than a person. */
  withReviewActor(options?: WriteOptions): WriteOptions
  /** Nothing when the write was refused for a reason that the status bar tells; other refusals are thrown. */
  applyChange(command: DocxCommand, options?: WriteOptions): WordTransaction | undefined
  /** As `applyChange`; all commands are one step. */
  applyChanges(commands: readonly DocxCommand[], options?: WriteOptions): WordTransaction | undefined
  dispatchSemanticWrites(intents: readonly SemanticWriteIntent[], options?: WriteOptions): WordTransaction | undefined
  /** Asks before a change that can't be marked is made without a mark. Answers whether it was made; never fails. */
  dispatchConfirmingUnmarked(commands: DocxCommand | readonly DocxCommand[]): Promise<boolean>
}

export interface WriteDispatchPorts {
  readonly writePort: WordWritePort
  readonly currentUser: () => DocxUser | undefined
  readonly i18n: EditorI18nHolder
  readonly dialogs: Pick<ReturnType<typeof useEditorDialogs>, 'confirm'>
  readonly onError: (error: Error) => void
  /** An edit met a locked content control: somebody has to say so. */
  readonly onLockedEdit: (contentControlId: string) => void
}

interface Refusal extends Error {
  readonly code?: string
  readonly details?: Readonly<Record<string, unknown>>
}

/** Refusals that the status bar told people. */
const told = new WeakSet<object>()

/** Whether people know already why a write was refused: whoever started it has nothing to add. */
export const wasTold = (error: unknown): boolean => typeof error === 'object' && error !== null && told.has(error)

export const asError = (reason: unknown): Refusal => (reason instanceof Error ? reason : new Error(String(reason)))

const LOCKED_CONTENTS = /^Content control (.+) has locked contents\.$/
const LOCKED_REMOVAL = 'This content control is locked against removal.'

/** Refusals of others' work that a person understands: by their reason, what the status bar says. */
const EXPLAINED: Readonly<Record<string, { readonly id: string; readonly key: TextKey }>> = {
  historyConflict: { id: 'collab-history-conflict', key: 'docx.collab.status.historyConflict' },
  leaseHeld: { id: 'collab-lease-held', key: 'docx.collab.status.blocked' },
  leasePending: { id: 'collab-lease-pending', key: 'docx.collab.status.pending' },
  trackingLocked: { id: 'collab-tracking-locked', key: 'docx.collab.status.trackingLocked' },
}

/** Accepting and rejecting take marks away, and need none. Tracking may end with the last of them. */
const decides = (commands: readonly { readonly type: string }[]) =>
  commands.every(({ type }) => /^(?:revision\.(?:accept|reject)|tracking\.set)$/.test(type))

const onlySelects = (commands: readonly { readonly type: string }[]) =>
  commands.every(({ type }) => type === 'selection.set')

export function useDocxWriteDispatch(ports: WriteDispatchPorts): WriteDispatch {
  const { i18n, writePort } = ports
  const writeRefusalStatus = shallowRef<StatusBarItem>()

  const warn = (id: string, key: TextKey, parameters?: Readonly<Record<string, unknown>>) => {
    writeRefusalStatus.value = { id, label: i18n.value.t(key, parameters), tone: 'warning' }
  }
  const refuse = (error: Refusal) =>
    warn('write-refused', 'docx.status.editRefused', { reason: failureText(i18n.value, error, 'docx') })

  /** Says why; true when nobody else has to hear of it. */
  function explain(error: Refusal): boolean {
    const { code, details, message } = error
    const lockedControl = LOCKED_CONTENTS.exec(message)?.[1]
    const explained = code === 'PermissionDenied' ? EXPLAINED[String(details?.reason)] : undefined
    if (explained) {
      warn(explained.id, explained.key, { name: holderName(details?.holder) })
      return true
    }
    if (code === 'ReadOnly' && message.startsWith('Document protection')) {
      warn('protection-blocked', 'docx.status.protectedEditBlocked')
      return false
    }
    if (code === 'PermissionDenied' && (lockedControl !== undefined || message === LOCKED_REMOVAL)) {
      if (lockedControl === undefined) refuse(error)
      else ports.onLockedEdit(lockedControl)
      return true
    }
    if (!needsConfirmation(error)) refuse(error)
    return false
  }

  function withReviewActor(options: WriteOptions = {}): WriteOptions {
    if (options.source !== undefined && options.source !== 'user') return options
    if (options.actorId !== undefined) return options
    const { id, name } = ports.currentUser() ?? {}
    const actorId = id ?? name
    return actorId === undefined ? options : { ...options, actorId, ...(name === undefined ? {} : { actorName: name }) }
  }

  function write(
    kinds: readonly { readonly type: string }[],
    run: () => WordTransaction,
    isReported = (error: Refusal) => !needsConfirmation(error),
  ): WordTransaction | undefined {
    try {
      const result = run()
      if (!onlySelects(kinds)) writeRefusalStatus.value = undefined
      return result
    } catch (reason) {
      const error = asError(reason)
      if (explain(error)) return undefined
      if (isReported(error)) ports.onError(error)
      if (!needsConfirmation(error)) told.add(error)
      throw error
    }
  }

  const applyChanges: WriteDispatch['applyChanges'] = (commands, options) =>
    write(commands, () => writePort.dispatchCommands(commands, withReviewActor(options)))

  return {
    writeRefusalStatus,
    endWaiting() {
      if (writeRefusalStatus.value?.id === EXPLAINED.leasePending!.id) writeRefusalStatus.value = undefined
    },
    tellLocked: (name) => warn('locked-content', 'docx.status.lockedContent', { name }),
    withReviewActor,
    applyChange: (command, options) =>
      write([command], () => writePort.dispatchCommand(command, withReviewActor(options))),
    applyChanges,
    dispatchSemanticWrites: (intents, options) =>
      write(
        intents.map(({ command }) => command),
        () => writePort.dispatchMany(intents, withReviewActor(options)),
        () => true,
      ),
    async dispatchConfirmingUnmarked(given) {
      const commands = 'type' in given ? [given] : given
      try {
        return applyChanges(commands, { refusesUnmarked: !decides(commands) }) !== undefined
      } catch (error) {
        if (!needsConfirmation(error as Refusal)) return false
      }
      if (!(await ports.dialogs.confirm(i18n.value.t('docx.trackChanges.unmarkedChange')))) return false
      try {
        return applyChanges(commands, { untracked: true }) !== undefined
      } catch {
        // It has been shown and reported.
        return false
      }
    },
  }
}

const needsConfirmation = ({ details }: Refusal) => details?.untrackedConfirmation === true
