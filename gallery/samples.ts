import { say } from './gallery-state'

/** Text styles as an editor offers them, drawn as samples. */
export const textStyles = () => [
  { id: 'normal', label: say('Normal', '正文'), previewText: 'AaBbCc', previewStyle: { fontSize: '13px' } },
  {
    id: 'h1',
    label: say('Heading 1', '标题 1'),
    previewText: 'AaBbCc',
    previewStyle: { fontSize: '17px', fontWeight: 700 },
  },
  {
    id: 'h2',
    label: say('Heading 2', '标题 2'),
    previewText: 'AaBbCc',
    previewStyle: { fontSize: '15px', fontWeight: 700 },
  },
  { id: 'quote', label: say('Quote', '引用'), previewText: 'AaBbCc', previewStyle: { fontStyle: 'italic' } },
]
