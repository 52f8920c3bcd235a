import {
  builtInNumberingDefinition,
  type NumberingDefinition,
  type NumberingLevel,
  numberingPresets,
} from '@/word/model'

type Levels = (level: number) => Partial<NumberingLevel>

function preset(id: string, name: string, kind: NumberingDefinition['kind'], change: Levels): NumberingDefinition {
  const definition = builtInNumberingDefinition(`preset-${id}`, kind, name)
  return { ...definition, levels: definition.levels.map((level) => ({ ...level, ...change(level.level) })) }
}

/** As wide as two letters of the usual size, which is what such a marker takes. */
const WIDE_MARKER = 24
const number = (id: string, format: string, pattern: string) =>
  preset(
    `number-${id}`,
    pattern.replace('#', format === 'chineseCountingThousand' ? '一' : '1'),
    'numbering',
    (level) => ({
      format,
      levelText: pattern.replace('#', `%${level + 1}`),
      suffix: 'nothing',
      leftIndentPt: WIDE_MARKER * (level + 1),
      hangingIndentPt: WIDE_MARKER,
      tabStopPt: undefined,
    }),
  )

/** The order in which official letters number their headings. */
const OFFICIAL = [
  ['chineseCountingThousand', '#、'],
  ['chineseCountingThousand', '（#）'],
  ['decimal', '#.'],
  ['decimal', '（#）'],
] as const
/** Two letters of the size that official letters are set in. */
const OFFICIAL_INDENT = 32

const CHINESE_NAMES: Readonly<Record<string, string>> = {
  'Standard bullets': '标准项目符号',
  'Standard numbering': '标准编号',
  'Outline numbering': '标准多级编号',
  'Filled circle': '实心圆',
  'Hollow circle': '空心圆',
  Square: '方块',
  Diamond: '菱形',
  Arrow: '箭头',
  Dash: '短划线',
  'Check mark': '对勾',
  'Diamond · Arrow · Square': '菱形 · 箭头 · 方块',
}

/** The name of a list as a reader of the language knows it. Files keep their own. */
export const shownListName = (name: string, locale: string): string =>
  (locale.startsWith('zh') && CHINESE_NAMES[name]) || name

/** What the list library offers in a language, the most usual first. */
export function listPresets(locale: string): readonly NumberingDefinition[] {
  const presets = numberingPresets()
  if (!locale.startsWith('zh')) return presets
  const isEnglish = ({ id }: NumberingDefinition) => id === 'preset-number-appendix' || id === 'preset-number-article'
  return [
    ...presets.filter((one) => !isEnglish(one)),
    number('chinese', 'chineseCountingThousand', '#、'),
    number('chinese-wrap', 'chineseCountingThousand', '（#）'),
    number('article', 'chineseCountingThousand', '第#条　'),
    number('appendix', 'decimal', '附录#　'),
    preset('multilevel-official', '一、 · （一） · 1. · （1）', 'multilevel', (level) => {
      const [format, pattern] = OFFICIAL[level % OFFICIAL.length]!
      return {
        format,
        levelText: pattern.replace('#', `%${level + 1}`),
        suffix: 'nothing',
        leftIndentPt: 0,
        hangingIndentPt: -OFFICIAL_INDENT,
        tabStopPt: undefined,
      }
    }),
  ]
}
