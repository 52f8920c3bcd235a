import { deckCommands, hasSlide, isWritable } from './conditions'

export const insertCommands = {
  ...deckCommands({
    'insert.smartArt': {
      text: 'pptx.smartArt.insert',
      icon: 'layout-hierarchy',
      can: [isWritable, hasSlide],
      run: ({ insert, i18n }) => insert.smartArt('default', i18n.value.t('pptx.smartArt.newItem')),
    },
  }),
  ...deckCommands(
    {
      'insert.textBox': {
        text: 'pptx.insert.textBox',
        icon: 'text-box',
        isOn: ({ gestures }) => gestures.tool.value?.kind === 'text',
        run({ text, gestures }) {
          text.end()
          gestures.tool.value = { kind: 'text' }
        },
      },
      'insert.footer': {
        text: 'pptx.footer.title',
        icon: 'page-setup',
        run: ({ panels }) => void (panels.open.value = 'footer'),
      },
      'insert.equation': {
        text: 'pptx.equation.title',
        icon: 'equation-professional',
        run: ({ panels }) => void (panels.open.value = 'equation'),
      },
    },
    { can: [isWritable, hasSlide], isUnlisted: true },
  ),
}
