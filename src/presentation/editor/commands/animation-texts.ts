/*
 * Holds the wording of the animation controls in English and Chinese and adds its keys to the
 * global text type.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

/**
 * English comes first in each pair, then Chinese, and both need the same placeholders, such as
 * {start} and {end}. The pure mark lets a bundler drop the call when its result is unused.
 */
export const animationTexts = /* @__PURE__ */ defineTexts({
  'pptx.animations.add': ['Add Animation', '添加动画'],
  'pptx.animations.effect': ['Effect', '效果'],
  'pptx.animations.list': ['Animations in the order in which they play', '按播放顺序排列的动画'],
  'pptx.animations.object': ['Object', '对象'],
  'pptx.animations.repeat': ['Repeat', '重复'],
  'pptx.animations.repeat.1': ['Once', '一次'],
  'pptx.animations.repeat.times': ['{count} times', '{count} 次'],
  'pptx.animations.repeat.indefinite': ['Until the slide ends', '直到幻灯片结束'],
  'pptx.animations.reverse': ['Auto-reverse', '自动反向'],
  'pptx.animations.text': ['Text', '文本'],
  'pptx.animations.text.all': ['All at once', '整批发送'],
  'pptx.animations.text.letter': ['By letter', '按字母'],
  'pptx.animations.text.word': ['By word', '按字/词'],
  'pptx.animations.timing': ['{start} – {end} s', '{start} – {end} 秒'],
  'pptx.animations.duration': ['Duration (s)', '持续时间（秒）'],
  'pptx.animations.delay': ['Delay (s)', '延迟（秒）'],
  'pptx.animations.group': ['Group: {names}', '组合：{names}'],
  'pptx.animations.out': ['{effect} out', '{effect}（退出）'],
  'pptx.animations.path': ['Path', '路径'],
  'pptx.animations.playback': ['Playback', '播放'],
  'pptx.animations.other': ['Other effect', '其他效果'],
})

/**
 * Interface merging derives the global keys from the table above, so a new entry needs no second
 * declaration.
 */
declare global {
  interface PageTexts extends TextsOf<typeof animationTexts> {}
}
