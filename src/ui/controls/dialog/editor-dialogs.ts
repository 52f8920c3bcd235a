import { getCurrentScope, nextTick, onScopeDispose } from 'vue'
import { collectThemeVariables, createEditorI18n, holdKeys, layerAbove, type TextKey, useEditorI18n } from '@/ui/base'
import type { AlertDialogProps, ConfirmDialogProps, InputDialogProps } from './dialog-props'

interface QuestionOptions {
  /** Ends the question with the answer of someone who cancels. */
  signal?: AbortSignal
  /** Of the buttons and the title; the page's language unless given. */
  locale?: string
  title?: string
}
type Question<Props> = QuestionOptions & Omit<Props, 'modelValue' | 'title' | 'description' | 'label'>

export type AlertOptions = Question<AlertDialogProps>
export type ConfirmOptions = Question<ConfirmDialogProps>
export type PromptOptions = Question<InputDialogProps> & { description?: string }
/** Options that any of the questions takes, such as an editor's locale and theme. */
export type DialogDefaults = Pick<ConfirmOptions, 'signal' | 'locale' | 'title' | 'theme'>

interface DialogAnswers {
  /** The accepted text, or null. */
  prompt: string | null
  alert: boolean
  confirm: boolean
  /** The main button or the other one; null for who cancels. */
  choice: 'main' | 'other' | null
}
interface DialogOptions {
  prompt: PromptOptions
  alert: AlertOptions
  confirm: ConfirmOptions
  choice: ConfirmOptions & Required<Pick<ConfirmDialogProps, 'otherLabel'>>
}
export type DialogKind = keyof DialogAnswers

interface Request {
  show(): void
}
const waiting: Request[] = []
let showing = false
/** What is asked for: the second click of a double one may come before the dialog covers the page. */
const asked = new Set<string>()

function showNext() {
  if (showing) return
  const next = waiting.shift()
  if (!next) return
  showing = true
  next.show()
}

/**
 * Asks a question from code that has no component in place. `text` is the label of a prompt's field and the
 * message of the others. Questions are shown one at a time, in the order they were asked. Whoever cancels
 * answers null (prompt, choice) or false.
 */
export function openEditorDialog<Kind extends DialogKind>(
  kind: Kind,
  text: string,
  options: Partial<DialogOptions[Kind]> = {},
): Promise<DialogAnswers[Kind]> {
  const answersText = kind === 'prompt' || kind === 'choice'
  const declined = (answersText ? null : false) as DialogAnswers[Kind]
  const { signal, locale, ...dialogProps } = options
  const { title = '', value = '' } = options as PromptOptions
  const question = JSON.stringify([text, title, value])
  const isAsked = kind === 'prompt' && asked.has(question)
  if (typeof document === 'undefined' || signal?.aborted || isAsked) return Promise.resolve(declined)
  if (kind === 'prompt') asked.add(question)

  const opener = document.activeElement
  // A command in a sheet goes with it: nothing is left then that has an editor's colours.
  const theme = opener?.isConnected && opener !== document.body ? collectThemeVariables(opener) : {}

  return new Promise((resolve, reject) => {
    let settled = false
    let remove: (() => void) | undefined

    const settle = async (answer: DialogAnswers[Kind], failure?: { error: unknown }) => {
      if (settled) return
      settled = true
      if (kind === 'prompt') asked.delete(question)
      signal?.removeEventListener('abort', abort)
      const position = waiting.indexOf(request)
      if (position >= 0) waiting.splice(position, 1)
      await nextTick()
      if (position < 0) {
        remove?.()
        if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true })
        showing = false
      }
      if (failure) reject(failure.error)
      else resolve(answer)
      showNext()
    }
    const abort = () => void settle(declined)

    const request: Request = {
      async show() {
        const giveKeys = holdKeys()
        try {
          // Both pieces first: a dialog that can't be loaded must not leave its question open for ever.
          const pieces = [import('./render-question'), import('./DialogPanel.vue')] as const
          const [{ renderQuestion }] = await Promise.all(pieces)
          // What asked may be about to close.
          await nextTick()
          if (settled) return
          const place = document.createElement('div')
          place.className = 'qrn-kit-editor-ui'
          place.dataset.editorPalette = 'tarnwell'
          for (const [name, value] of Object.entries(theme)) place.style.setProperty(name, value)
          layerAbove(opener ?? document.body).append(place)
          const unmount = renderQuestion(place, {
            kind,
            text,
            locale: locale || document.documentElement.lang || navigator.language,
            options: dialogProps,
            confirm: (value) => void settle((answersText ? value : true) as DialogAnswers[Kind]),
            cancel: abort,
          })
          remove = () => {
            unmount()
            place.remove()
          }
        } catch (error) {
          giveKeys(false)
          await settle(declined, { error })
        } finally {
          // The dialog itself goes on holding them until it has the keyboard.
          giveKeys()
        }
      },
    }
    waiting.push(request)
    signal?.addEventListener('abort', abort, { once: true })
    showNext()
  })
}

export const editorDialogs = {
  alert: (message: string, options?: AlertOptions) => openEditorDialog('alert', message, options),
  confirm: (message: string, options?: ConfirmOptions) => openEditorDialog('confirm', message, options),
  prompt: (label: string, options?: PromptOptions) => openEditorDialog('prompt', label, options),
  choice: (message: string, options: DialogOptions['choice']) => openEditorDialog('choice', message, options),

  /** True when unsaved changes may be thrown away. */
  discardChanges(options: ConfirmOptions = {}): Promise<boolean> {
    const { t } = textsOf(options.locale)
    return openEditorDialog('confirm', t('dialog.discardDescription'), {
      title: t('dialog.discardTitle'),
      confirmLabel: t('dialog.discardAccept'),
      cancelLabel: t('dialog.discardCancel'),
      destructive: true,
      ...options,
    })
  },
}

function textsOf(locale?: string) {
  const i18n = createEditorI18n({ locale: locale || document.documentElement.lang || navigator.language })
  return { t: (key: TextKey) => i18n.t(key) }
}

/**
 * The questions of one component: in its locale, with the given defaults. When the component goes away, those
 * still open or waiting end as if they had been cancelled.
 */
export function useEditorDialogs(defaults: () => DialogDefaults = () => ({})): typeof editorDialogs {
  const i18n = useEditorI18n()
  const gone = new AbortController()
  if (getCurrentScope()) onScopeDispose(() => gone.abort())

  async function ask<Options extends QuestionOptions, Answer>(
    options: Options | undefined,
    question: (options: Options) => Promise<Answer>,
  ): Promise<Answer> {
    const merged = { locale: i18n.value.locale, ...defaults(), ...options } as Options
    const ended = new AbortController()
    const end = () => ended.abort()
    const signals = [gone.signal, merged.signal].filter((signal) => signal !== undefined)
    for (const signal of signals) {
      if (signal.aborted) end()
      else signal.addEventListener('abort', end, { once: true })
    }
    try {
      return await question({ ...merged, signal: ended.signal })
    } finally {
      for (const signal of signals) signal.removeEventListener('abort', end)
    }
  }

  return {
    alert: (message, options) => ask(options, (merged) => editorDialogs.alert(message, merged)),
    confirm: (message, options) => ask(options, (merged) => editorDialogs.confirm(message, merged)),
    prompt: (label, options) => ask(options, (merged) => editorDialogs.prompt(label, merged)),
    choice: (message, options) => ask(options, (merged) => editorDialogs.choice(message, merged)),
    discardChanges: (options) => ask(options, (merged) => editorDialogs.discardChanges(merged)),
  }
}
