/*
 * Gives pieces of HTML to the functions that prepare a copied page and compares what they leave.
 * Each piece is parsed into a document of its own, whose body writeOutPage or darkenLetters then
 * changes in place; wordsOfPage takes the markup and answers with text. The first table compares
 * whole markup, while the tests of grounds and letters read only the inline colours that remain,
 * in document order.
 */
import { expect, test } from 'vitest'
import { darkenLetters, writeOutPage } from './copied-page'
import { wordsOfPage } from './shown-page'

// Each row has a name, the markup and what must become of it. Sizes end up in points, with 16px
// for the root: .5em of 20px is 10px or 7.5pt, and 2rem is 32px or 24pt. A size that depends on an
// unknown one is dropped, which leaves an empty style attribute. The colour of a row goes to those
// cells that have none of their own. In the table from right to left the cells of each row change
// their order, and only cells without an alignment get "right".
test.each<[what: string, html: string, written: string]>([
  [
    'sizes that follow from others',
    '<p style="font-size:20px"><b style="font-size:.5em">a</b></p><i style="font-size:2rem">b</i>',
    '<p style="font-size:20px"><b style="font-size: 7.5pt;">a</b></p><i style="font-size: 24pt;">b</i>',
  ],
  [
    'sizes that nobody can tell or see',
    '<i style="font-size:.9em">a</i><b style="font-size:0">b</b>',
    '<i style="">a</i><b style="">b</b>',
  ],
  [
    'fonts that browsers choose',
    `<i style="font-family:-apple-system,'Segoe UI'">a</i><b style="font-family:ui-monospace,monospace">b</b>`,
    '<i style="">a</i><b style="font-family: &quot;Courier New&quot;;">b</b>',
  ],
  ['alignment of old pages', '<p align="right">a</p>', '<p align="right" style="text-align: right;">a</p>'],
  [
    'rows that have a colour',
    '<table><tbody><tr bgcolor="#ffeedd"><th>a</th><td style="background-color:#001122">b</td></tr></tbody></table>',
    '<table><tbody><tr bgcolor="#ffeedd" style="background-color: rgb(255, 238, 221);"><th style="background-color: rgb(255, 238, 221); text-align: center;">a</th><td style="background-color:#001122">b</td></tr></tbody></table>',
  ],
  [
    'tables that look like the text around, and their captions',
    '<div style="font-size:16px;text-align:center"><table style="color:red"><caption style="font-weight:600">a</caption><tbody><tr><td>b</td></tr></tbody></table></div>',
    '<div style="font-size:16px;text-align:center"><p style="color: rgb(255, 0, 0); font-weight: 600;">a</p><table style="color: rgb(255, 0, 0);"><tbody><tr><td style="color: rgb(255, 0, 0); font-size: 16px;">b</td></tr></tbody></table></div>',
  ],
  [
    'captions of pictures',
    '<figure><img src="https://a.example/b.png" alt="b"><figcaption style="color:#666666">c</figcaption></figure>',
    '<div><a href="https://a.example/b.png">b</a><div style="color: rgb(102, 102, 102);">c</div></div>',
  ],
  ['raised letters', '2<sup style="font-size:.75em">9</sup>', '2<sup style="">9</sup>'],
  ['marked words', '<mark>a</mark>', '<mark style="background-color: rgb(255, 255, 0);">a</mark>'],
  [
    'the white of the page, but not that on a colour',
    '<p style="background-color:#fff">a</p><p style="background-color:#ff0"><b style="background-color:#fff">b</b></p>',
    '<p style="">a</p><p style="background-color:#ff0"><b style="background-color:#fff">b</b></p>',
  ],
  [
    'colours by name',
    '<b style="color:white">a</b><i style="color:inherit">b</i>',
    '<b style="color: rgb(255, 255, 255);">a</b><i style="color:inherit">b</i>',
  ],
  [
    'tasks',
    '<li><input type="checkbox" checked="">a</li><li><input type="checkbox">b</li>',
    '<li style="list-style-type: none;">☑ a</li><li style="list-style-type: none;">☐ b</li>',
  ],
  [
    'checklists',
    '<li role="checkbox" aria-checked="true"><img alt="on"><p>a</p></li><li role="checkbox"><img><p>b</p></li>',
    '<li aria-checked="true" style="list-style-type: none;">☑ a</li><li style="list-style-type: none;">☐ b</li>',
  ],
  [
    'names of works',
    '<cite>a</cite> <cite style="font-style:normal">b</cite>',
    '<em>a</em> <cite style="font-style:normal">b</cite>',
  ],
  ['emoji that are drawn', 'a <img alt="👍🏽" src="https://a.example/1.png">', 'a 👍🏽'],
  [
    'the line above code',
    '<pre><div>js</div><div><div><button>Copy</button></div><code><div>a</div></code></div></pre>',
    '<pre style="font-family: &quot;Courier New&quot;;"><div><code style="font-family: &quot;Courier New&quot;;"><div>a</div></code></div></pre>',
  ],
  [
    'formulas that are drawn, too',
    '<i><b><math><mi>a</mi></math></b><b aria-hidden="true">a</b></i><p>So <math><mi>a</mi></math><b aria-hidden="true">b</b></p>',
    '<i><b><math><mi>a</mi></math></b></i><p>So <math><mi>a</mi></math><b aria-hidden="true">b</b></p>',
  ],
  [
    'words for those who listen to the page',
    '<a>Book<i style="position:absolute;left:-9999px">in a new window</i></a><b style="position:absolute;width:1px;height:1px;overflow:hidden">Menu</b><i style="position:absolute;clip:rect(0px,0px,0px,0px)">!</i><b style="position:absolute;left:9px">!</b>',
    '<a>Book</a><b style="position:absolute;left:9px">!</b>',
  ],
  [
    'words that stand beside or below one another',
    '<p style="display: flex"><b>1 kg</b><i>plums</i></p><p><b style="display: block">25 min</b><i>work</i></p>',
    '<p style="display: flex"><b>1 kg</b> <i>plums</i></p><p><b style="display: block">25 min</b><br><i>work</i></p>',
  ],
  ['Japanese words without their readings', '<ruby>金継<rp>(</rp><rt>きんつ</rt></ruby>ぎ', '<ruby>金継</ruby>ぎ'],
  [
    'tables that begin at the right as they are seen from the left',
    '<table dir="rtl"><tbody><tr><td rowspan="2">א</td><td>2</td></tr><tr><td style="text-align: left;">ג</td></tr></tbody></table>',
    '<table dir="ltr"><tbody><tr><td style="text-align: right;">2</td><td rowspan="2" style="text-align: right;">א</td></tr><tr><td style="text-align: left;">ג</td></tr></tbody></table>',
  ],
])('%s', (_, html, written) => {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // Works on the body itself, so the markup is read from there afterwards.
  writeOutPage(body)
  // The comparison is letter by letter, spaces in styles included. A style that was left alone
  // keeps its spelling, as "font-size:20px", while one that was set through the DOM is written
  // anew, as "font-size: 7.5pt;".
  expect(body.innerHTML).toBe(written)
})

test('words of a page have its formulas in their lines', () => {
  const html = '<p>So <math><mi>a</mi><mo>=</mo><mfrac><mi>b</mi><mn>2</mn></mfrac></math>, of course.</p><p>Yes.</p>'
  // The fraction is written with a slash, the comma follows the formula without a blank, and the
  // second paragraph begins a new line.
  expect(wordsOfPage(html)).toBe('So a=b/2, of course.\nYes.')
})

test('the ground of a page stays behind, that of its notes and words comes along', () => {
  const part = (ground: string, words: string) =>
    `<p style="background-color: ${ground}; word-spacing: 0px">${words}</p>`
  const grounds = (html: string) => {
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    writeOutPage(body)
    // Takes in each element that has a style attribute, even an emptied one. An empty string thus
    // means that the ground was taken away.
    return [...body.querySelectorAll<HTMLElement>('[style]')].map(({ style }) => style.backgroundColor)
  }
  const [pale, dark, note] = ['rgb(250, 250, 250)', 'rgb(13, 17, 23)', 'rgb(33, 33, 33)']
  // The paragraph's ground counts as that of the page and goes. The same colour on words within it
  // stays.
  expect(grounds(part(pale, `a <i style="background-color: ${pale}">b</i>`))).toEqual(['', pale])
  // The dark ground before and after the note is the page's; the differing one between them
  // belongs to the note.
  expect(grounds(part(dark, 'a') + part(note, 'b') + part(dark, 'c'))).toEqual(['', note, ''])
  // Yellow is not taken for the ground of a page, even on the only paragraph, and dark words after
  // it keep theirs as well.
  expect(grounds(part('rgb(255, 255, 0)', 'a') + `<i style="background-color: ${dark}">b</i>`)).toEqual([
    'rgb(255, 255, 0)',
    dark,
  ])
  // Makes a code block of the paragraph by renaming its tags. The look behind and ahead limits
  // this to the tag name itself, so no other "p" in the markup changes.
  const code = part(pale, 'x = 1\n').replaceAll(/(?<=<\/?)p(?=[ >])/g, 'pre')
  // The same pale ground goes from the code where a paragraph shares it, but stays where the code
  // stands alone, as nothing else then shows it to be the page's.
  expect([grounds(part(pale, 'a') + code), grounds(code)]).toEqual([['', ''], [pale]])
})

test('pale links of a dark page look as usual, those on a ground of their own stay as they are', () => {
  const link = '<a href="https://a.test" style="color: rgb(122, 183, 255)">a</a>'
  // Both links have the same pale colour; only the second stands on a ground that is copied with
  // it.
  const words = `${link}<code style="background-color: rgb(66, 66, 66)">${link}</code>`
  const { body } = new DOMParser().parseFromString(`<p style="color: rgb(236, 236, 236)">${words}</p>`, 'text/html')
  darkenLetters(body)
  // Without a colour of its own the first link gets the usual one of wherever it is pasted. On the
  // dark ground of the code that would be hard to read, so the second keeps its own.
  expect([...body.querySelectorAll('a')].map(({ style }) => style.color)).toEqual(['', 'rgb(122, 183, 255)'])
})

test('light letters keep their colour where their ground comes along', () => {
  // Without any blue in it, a colour is no less a ground.
  const [light, dark] = ['color: rgb(250, 250, 250);', 'background-color: rgb(99, 99, 0);']
  // Seven elements have a style, in this order: div, p, b, a, table and the cells d and e. The
  // paragraph has a dark ground but only inherits its light letters.
  const html =
    `<div style="${light}">page<p style="${dark}">a</p><b style="color: red;">b</b><a style="${dark} ${light}">c</a></div>` +
    `<table style="${dark}"><tbody><tr><td style="${dark} ${light}">d</td><td style="${light}">e</td></tr></tbody></table>`
  // Answers with the inline colours after the change, an empty string where there is none. The
  // optional function tells whether the ground of an element comes along.
  const colors = (isKept?: (part: HTMLElement) => boolean) => {
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    darkenLetters(body, isKept)
    return [...body.querySelectorAll<HTMLElement>('[style]')].map(({ style }) => style.color)
  }
  const kept = 'rgb(250, 250, 250)'
  // The div loses its light colour, so the paragraph must get it written on itself to stay
  // readable. Red is not light and stays. The last cell loses its colour, as the ground of the
  // table around it doesn't count for it.
  expect(colors()).toEqual(['', kept, 'red', kept, '', kept, ''])
  // Now only the paragraph's ground is said to come along, so the link c loses its light colour.
  // The cell d keeps its own although the function says no to it.
  expect(colors((part) => part.matches('p'))).toEqual(['', kept, 'red', '', '', kept, ''])
})
