/*
 * Shows one alert, confirmation or prompt as a Vue app of its own, apart from the component tree
 * of whoever asks. The caller gives a place and a question and gets back the function that
 * unmounts the app. Answers leave only through the question's `confirm` and `cancel`. Neither of
 * them unmounts anything here, so the caller has to.
 */
import { createApp, defineComponent, h, ref } from 'vue'
import { UiEditorI18nScope, useEditorI18n } from '@/ui/base'
import type { DialogKind } from './editor-dialogs'
import UiAlertDialog from './UiAlertDialog.vue'
import UiConfirmDialog from './UiConfirmDialog.vue'
import UiInputDialog from './UiInputDialog.vue'

export interface RenderedQuestion {
  kind: DialogKind
  text: string
  locale: string
  options: { title?: string; value?: string } & Record<string, unknown>
  confirm: (value: string) => void
  cancel: () => void
}

/** Shows the dialog of a question in `place`; the answer takes it away. */
export function renderQuestion(place: HTMLElement, question: RenderedQuestion): () => void {
  const app = createApp({
    render: () => h(UiEditorI18nScope, { locale: question.locale }, () => h(QuestionDialog, { question })),
  })
  // The page has elements with the usual names, and a button must find the form of its own dialog.
  app.config.idPrefix = 'question'
  app.mount(place)
  return () => app.unmount()
}

/**
 * The question is taken apart once in setup, so a mounted dialog can't switch to another one.
 */
const QuestionDialog = defineComponent(
  ({ question }: { question: RenderedQuestion }) => {
    const i18n = useEditorI18n()
    const { kind, text, options, confirm, cancel } = question
    const value = ref(options.value ?? '')

    return () => {
      if (kind === 'prompt') {
        // `options` is spread first so that the keys after it win. An empty title falls back to
        // the usual one, too.
        return h(UiInputDialog, {
          ...options,
          modelValue: true,
          title: options.title || i18n.value.t('dialog.inputTitle'),
          label: text,
          value: value.value,
          'onUpdate:value': (edited: string) => (value.value = edited),
          onConfirm: confirm,
          onCancel: cancel,
        })
      }
      // There is no text to hand back here, so a fixed word tells which way was chosen: 'main', or
      // 'other' for the further choice of a confirmation.
      const answers = { modelValue: true, description: text, onConfirm: () => confirm('main'), onCancel: cancel }
      return kind === 'alert'
        ? h(UiAlertDialog, { ...options, ...answers, title: options.title || i18n.value.t('dialog.alertTitle') })
        : h(UiConfirmDialog, {
            ...options,
            ...answers,
            onOther: () => confirm('other'),
            title: options.title || i18n.value.t('dialog.confirmTitle'),
          })
    }
  },
  { name: 'QuestionDialog', props: ['question'] },
)
