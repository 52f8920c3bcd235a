/*
 * Pins down the exact Markdown that HTML turns into, both through htmlToMarkdown and through
 * importRichText as used for pasted content. Short pairs cover one rule or a few each; longer
 * tests cover tables that must stay HTML, the way back from rendered Markdown, border values, and
 * markup as word processors and browsers write it. The tests share no state, so each can run
 * alone.
 */
import { describe, expect, it } from 'vitest'
import { importRichText } from '../editor/clipboard'
import { createMarkdownRenderer } from '../render/renderer'
import { readCssBorders } from './css-values'
import { htmlToMarkdown } from './markdown'

// Each pair is HTML and its Markdown, and the HTML also names the test. Blank lines and blanks at
// line ends count, as toBe compares the whole text. Many rows leave tags open on purpose of the
// format: HTML allows it for list items and cells. Some results look odd but have a reason: a
// fence is longer than any run of backticks inside, so "a```b" gets four, and two lists in a row
// get different markers, since with the same one Markdown would join them.
it.each([
  ['<h2>A <b>b</b></h2><p>one\n two</p><hr>', '## A **b**\n\none two\n\n---'],
  ['<p>a<b> </b>b <i> c </i>d</p>', 'a b  *c* d'],
  ['<p><b>a</b><span> - b</span><br>- c</p>', '**a** - b\\\n\\- c'],
  ['<img alt="fig:\n\nMoon" src="a.png">', '![fig: Moon](a.png)'],
  ['<a href="x(1)">l</a> <a>m</a> <img alt="p" src="a b.png">', '[l](x\\(1\\)) m ![p](<a b.png>)'],
  [
    '<ol><li>one<ul><li>in</li></ul></li><li><p>two</p><pre>x\ny</pre></li></ol>',
    '1. one\n   - in\n2. two\n   ```\n   x\n   y\n   ```',
  ],
  ['<ul><li><p>a</p><p>b</p><ul><li><div>c</div>d</ul></ul>', '- a b\n  - c d'],
  ['<ul><li>a<ol start="2"><li>b</ol></ul>', '- a\n\n  2. b'],
  [
    '<a href="#_Toc7">Our plan</a> <a href="#x">x</a><h1>Our plan</h1><h2>Our <span id="_Toc7">plan</span></h2>',
    '[Our plan](#our-plan-2) [x](#x)\n\n# Our plan\n\n## Our plan',
  ],
  [
    '<p><a href="#_Ref1">one</a> <a href="#_Ref2">two</a></p><p>a <span id="_Ref1">b</span></p><ul><li><p id="_Ref2">c</p></li></ul>',
    '[one](#_Ref1) [two](#_Ref2)\n\na b {#_Ref1}\n\n- c {#_Ref2}',
  ],
  ['<p>a</p><ul><ul><ul><li>b</li><ul><li>c</li></ul></ul></ul></ul>', 'a\n\n- b\n  - c'],
  ['<p>a<img src="https://b.c/d.gif" width=1 height=1></p><img src="e.gif" style="width:0px">', 'a'],
  ['<a href="my file(1).pdf">l</a>', '[l](<my file(1).pdf>)'],
  ['<pre><code class="language-js">a```b\n</code></pre>', '````js\na```b\n````'],
  ['<blockquote><p>a</p><p>b</p></blockquote>', '> a\n>\n> b'],
  ['<p>a</p><blockquote></blockquote><br class="Apple-interchange-newline">', 'a'],
  ['<table><tr><td>a<td><p>x</p><p><b>y</b></p><li>z</li><li>w</table>', '| a | x **y** z w |\n| --- | --- |'],
  [
    '<table><tr><td>a<ul><li>b</li></ul></table>',
    '<table style="border-collapse:collapse">\n  <tr>\n    <td style="">a<ul><li>b</li></ul></td>\n  </tr>\n</table>',
  ],
  ['<table><tr><th>a|b<td>x<br>y</table>', '| a\\|b | x y |\n| --- | --- |'],
  [
    '<p>2 * 3 * 4, snake_case, _x_, [a], # b</p><p># c</p><p>1. d</p>',
    '2 * 3 * 4, snake_case, \\_x\\_, \\[a\\], # b\n\n\\# c\n\n1\\. d',
  ],
  [
    '<p><code>a`b</code> <code>c``d</code> <s>c</s> <span style="color:#f00">d</span></p>',
    '``a`b`` ```c``d``` ~~c~~ <span style="color:#FF0000">d</span>',
  ],
  ['<ul><li><input type=checkbox checked> a<li><input type=checkbox>b</ul>', '- [x] a\n- [ ] b'],
  ['<dl><dt>a</dt><dd>b</dd><dt>c</dt></dl>', 'a\n\nb\n\nc'],
  ['<ul><li>☑ a<li>☐ b</ul>', '- [x] a\n- [ ] b'],
  ['<p>10<sup>6</sup> H<sub>2</sub>O <kbd>x</kbd></p>', '10<sup>6</sup> H<sub>2</sub>O x'],
  ['<div>a<div>b</div>c</div><style>x{}</style><!--y-->', 'a\n\nb\n\nc'],
  ['a<br>b<br><p>c<br> </p>', 'a\\\nb\n\nc'],
  [
    '<table><tr><th>a<th align=left>b<th>c<tr><td align=right>1<td style="text-align:center">2<td>3<td><p align=right>4</table>',
    '| a | b | c |  |\n| ---: | :---: | --- | ---: |\n| 1 | 2 | 3 | 4 |',
  ],
  ['<table><tr><th>a<tr><td align=right>1<tr><td></table>', '| a |\n| ---: |\n| 1 |\n|  |'],
  [
    '<table><tr><td style="font-weight:bold">a<tr><td style="font-weight:bold">b<tr><td style="font-style:italic">c</table>',
    '| a |\n| --- |\n| **b** |\n| *c* |',
  ],
  ['<span style="font-weight:700">a</span><span style="font-weight:700;color:red">b</span> c', '**ab** c'],
  ['<p>So <span data-vornhall-equation="\\frac{a}{b}">a/b</span></p>', 'So $\\frac{a}{b}$'],
  ['<p><span data-vornhall-equation="a" style="display:block">a</span></p>', '$$a$$'],
  ['<p><math><mn>2</mn><mi>x</mi></math></p>', '${}2x$'],
  ['<h2><a href="#a"> </a>a</h2>', '## a'],
  ['<div>a<br></div><div>b</div>', 'a\\\nb'],
  ['<ol start=5><li>a</ol><ol><li>b<ul><li>c</ul></ol><ol><li>d</ol>', '5. a\n\n1) b\n   - c\n\n1. d'],
  ['<ul><li>a</ul><ul><li>b</ul>', '- a\n\n* b'],
  [
    '<ol><li>a<blockquote>b</blockquote><li><h3>c</h3>d<li><table><tr><td>e<td>f</table><li>g<table><tr><td>h</table></ol>',
    '1. a\n\n   > b\n2. c d\n3. \n   | e | f |\n   | --- | --- |\n4. g\n\n   | h |\n   | --- |',
  ],
  ['<p>Look!<a href="x">*</a> Oh!<img src="y"></p>', 'Look\\![\\*](x) Oh!![](y)'],
  [
    '<ul><li>a<ul><li>b</li></ul>c <a href="javascript:x()">d</a><pre>e</pre>f</li><li>g</li></ul>',
    '- a\n  - b\n\n  c d\n  ```\n  e\n  ```\n\n  f\n- g',
  ],
  ['<h2>Notes in C #</h2><p>#</p>', '## Notes in C \\#\n\n\\#'],
  ['<p>the <cite>Arabian Nights</cite></p>', 'the *Arabian Nights*'],
  ['<p><s>https://a.b/c</s> <i>https://a.b/c</i>s</p>', '~~https://a.b/c~~ <em>https://a.b/c</em>s'],
  ['<p><b>Note:</b>a <b>b <strong>c</strong></b> (<i>d</i>)</p>', '<strong>Note:</strong>a **b c** (*d*)'],
])('%s', (html, markdown) => expect(htmlToMarkdown(html)).toBe(markdown))

// A Markdown table has no way to write a cell over two columns, so here the result has to be HTML.
it('keeps merged cells, borders and colours as an HTML table', () => {
  // The first cell takes its border from the table, while "border:0" on the next one wins over it.
  // Short and named colours come out with six digits, the colour around all of a cell's text moves
  // to the cell, and the onclick is gone.
  const table =
    '<table border=1><tr><td colspan=2 style="background:#abc;text-align:center"><span style="color:white">a</span><tr><td onclick=x style="border:0">b<td><ul><li>c<ul><li>d</ul></ul><td><p>d</p><p>e</p>f</table>'
  // Compared line by line, so that the last two cells can be checked by their ends alone; their
  // styles are left open. Paragraphs in a cell become lines parted by <br>.
  expect(htmlToMarkdown(table, { htmlTextColor: false }).split('\n')).toEqual([
    '<table style="border-collapse:collapse">',
    '  <tr>',
    '    <td colspan="2" style="border:1pt solid #000000;background-color:#AABBCC;color:#FFFFFF;text-align:center">a</td>',
    '  </tr>',
    '  <tr>',
    '    <td style="border:none">b</td>',
    expect.stringMatching(/<ul><li>c<ul><li>d<\/li><\/ul><\/li><\/ul><\/td>$/),
    expect.stringMatching(/>d<br>e<br>f<\/td>$/),
    '  </tr>',
    '</table>',
  ])
})

it('gives back what it was rendered from', () => {
  // Written just as the converter writes it, with "-" for bullets and three dashes under each
  // heading cell. Other spellings of the same content would render alike but not come back the
  // same.
  const source =
    '# A *b*\n\ntext **bold** [link](http://a.b)\n\n- one\n- two\n\n| a | b |\n| --- | --- |\n| 1 | 2 |\n\n```js\nlet x = 1\n```'
  expect(htmlToMarkdown(createMarkdownRenderer().render(source))).toBe(source)
})

describe('CSS values', () => {
  it('give each side its border', () => {
    // The widths come last and replace the 2 of the first declaration, while its style and colour
    // stay. Of "1pt 3pt" the first goes to top and bottom, the second to right and left. The
    // colour's 1, 2 and 3 become 01, 02 and 03.
    expect(readCssBorders('border: 2px dashed rgb(1, 2, 3); border-left: 0; border-width: 1pt 3pt')).toEqual({
      top: { style: 'dashed', widthPt: 1, color: '#010203' },
      right: { style: 'dashed', widthPt: 3, color: '#010203' },
      bottom: { style: 'dashed', widthPt: 1, color: '#010203' },
      left: { style: 'dashed', widthPt: 3, color: '#010203' },
    })
    // A lone zero counts as a border that is switched off, not as a missing one. Width and colour
    // don't matter then and aren't compared.
    expect(readCssBorders('border-top: 0').top).toMatchObject({ style: 'none' })
    // No keys at all, rather than four sides with undefined.
    expect(readCssBorders('color: red')).toEqual({})
  })
})

it('lists that a word processor writes as paragraphs are lists', () => {
  // The list and level stand only in the style, and the marker is ordinary text in a span marked
  // as ignored. It must not show up in the item's text.
  const item = (list: string, marker: string, text: string) =>
    `<p class=MsoListParagraph style='mso-list:${list} lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>${marker}<span>&nbsp;&nbsp;</span></span></span><![endif]>${text}</p>`
  // Two lists, l0 and l1, follow each other without anything between them, and the last paragraph
  // belongs to neither.
  const html =
    item('l0 level1', '·', 'First') +
    item('l0 level2', 'o', 'Nested') +
    item('l0 level1', '·', 'Second') +
    item('l1 level1', '1.', '<b>One</b>') +
    item('l1 level1', '2.', 'Two') +
    '<p class=MsoNormal>Text</p>'
  // The level gives the nesting, and the change from l0 to l1 starts a new list, numbered because
  // its markers are.
  expect(importRichText(html, '')).toBe('- First\n  - Nested\n- Second\n\n1. **One**\n2. Two\n\nText')
  // Another notation for the same thing, with data attributes and letters as markers.
  const other = (letter: string) => `<p data-list="level2"><span data-list="ignore">${letter}. </span>${letter}</p>`
  // The paragraphs carry on the real list before them: level 2 puts them under its item, and the
  // letters turn into 1 and 2.
  expect(importRichText(`<ol><li>One</li></ol>${other('أ')}${other('ب')}`, '')).toBe('1. One\n   1. أ\n   2. ب')
  // Takes the list styles out but keeps the quotes around them, so the attributes stay well
  // formed.
  const fromBrowser = html.replaceAll(/mso-list:[^;']*/g, '')
  // Without levels the nested item moves up to the others. Bullets and numbers are still told
  // apart by the markers themselves.
  expect(importRichText(fromBrowser, '')).toBe('- First\n- Nested\n- Second\n\n1. **One**\n2. Two\n\nText')
})

it('the lines of a paragraph stay lines, and words beside one another apart', () => {
  // No blank stands between the two words in the markup; only the flex layout parts them, so the
  // result needs one added.
  const item = '<li style="display: flex"><b>1 kg</b><span>plums</span></li>'
  expect(importRichText(`<ul>${item}</ul><svg><text>1990</text></svg>`, '')).toBe('- **1 kg** plums')
  // The break within the paragraph stays a hard one, written as a backslash at the line end.
  expect(importRichText('<p>Fever<br>Cough</p>', 'Fever\nCough')).toBe('Fever\\\nCough')
  // One <div> per line, as some editors write text. The one with only a <br> is an empty line, and
  // the last has a margin that sets it apart.
  const verses =
    '<div>April, breeding </div>\n<div>Lilacs<a>*</a></div>\n<div><br></div><div>Dry</div><div style="margin:9px">I</div>'
  // Neighbouring lines share a paragraph; the empty line and the margin each start a new one. The
  // star is escaped, or it could be read as emphasis.
  expect(importRichText(verses, '')).toBe('April, breeding\\\nLilacs\\*\n\nDry\n\nI')
  // The same lines in a monospace font give no rich text at all.
  expect(importRichText(`<div style="font-family: Menlo, monospace">${verses}</div>`, '')).toBeUndefined()
})

it('bold words stay bold, but not what a bold element holds only to keep it together', () => {
  // The outer element has normal weight and only wraps the paragraph. The inner one sets just its
  // font style, so it is still bold.
  const wrapped = '<b style="font-weight:normal"><p>Sun and <b style="font-style: normal">moon</b></p></b>'
  expect(importRichText(wrapped, '')).toBe('Sun and **moon**')
})

it('a formula alone stays one', () => {
  // The formula comes from the attribute, with its braces, and not from the visible text, which
  // the second argument repeats.
  expect(importRichText('<p><span data-vornhall-equation="a^{2}">a^2</span></p>', 'a^2')).toBe('$a^{2}$')
})
