import { unicodeRangeOf } from '@/text/fonts'

/**
 * Bullets, boxes to tick, marks, stars and arrows: what most lists take from the font of symbols. `usual-symbols.woff`
 * holds them alone; `node tools/usual-symbols.mjs` cuts it anew.
 */
const SYMBOLS = [
  '∙⇦⇧⇨⇩⌘■□▢▣▪▫▬▭▮▯▰▱▲△▴▵▶▷▸▹►▻▼▽▾▿◀◁◂◃◄◅◆◇◈◉◊○◌◍◎●◐◑◒◓◔◕◖◗◘◙◢◣◤◥◦◯◻◼◽◾',
  '★☆☎☐☑☒☛☞♠♡♢♣♤♥♦♧✆✉✓✔✕✖✗✘✚✦✧✩✪✫✬✭✮✯✰✱✳✶❍❏❐❑❒❖❚❥❧',
  '➔➘➙➚➛➜➝➞➟➠➡➢➣➤➥➦➧➨➩➪➫➬➭➮➯➱➲➳➴➵➶➷➸➹➺➻➼➽➾⬀⬁⬂⬃⬄⬅⬆⬇⬈⬉⬊⬋⬌⬍⬛⬜⬝⬟⬠⬢⬣⬤⬥⬦⬧⬨⬩⬪⬫⬬⬭⬮⬯⭐⭕⭘⮈⮉⮊⮋⮘⮙⮚⮛⚪⚫',
  '🖉🗴🗵🗶🗷🗸🗹🞄🞅🞆🞇🞈🞊🞌🞍🞎🞏🞐🞑🞔🞖🞗🞘🞙🞚🞛🞜🞝🞞🞟🞠🡐🡒🡨🡩🡪🡫🡲🡸🡺🢂🢬🢭',
].join('')

export const USUAL_SYMBOLS = unicodeRangeOf(Array.from(SYMBOLS, (character) => character.codePointAt(0)!))
