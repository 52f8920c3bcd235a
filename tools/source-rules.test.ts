import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, normalize } from 'node:path'
import { expect, test } from 'vitest'
import { root } from './root.mjs'

const files = (readdirSync(join(root, 'src'), { recursive: true }) as string[])
  .filter((file) => /\.(ts|vue)$/.test(file))
  .map((file) => `src/${file.replaceAll('\\', '/')}`)
  .sort()
const read = (file: string) => readFileSync(join(root, file), 'utf8')

/** Components that may write markup into the page: each makes or cleans that markup itself. */
const mayUseHtml = ['src/word/render/objects/WordEquation.vue']

test('only listed components write markup into the page', () => {
  const using = files.filter((file) => file.endsWith('.vue') && /\sv-html\b/.test(read(file)))
  expect(using).toEqual(mayUseHtml)
})

/** Names, signs, units, letters that show a font, cell references and rules for printing are the same in every language. */
const speakForThemselves =
  /^(?:Vornhall|fx|AI|Tab|Ctrl.*|USD|https:\/\/|(?:Aa)(?:Bb|Cc)*|@(?:media|page) .*|(?:&[A-Z ]|[A-Z]+\d*:[A-Z]+\d*|[^\p{L}]|(?<!\p{L})(?:ms|pt|px)(?!\p{L}))+|[^\p{L}]*\p{L}?[^\p{L}]*)$/u

test('what people read stands in texts, in both languages, not in components', () => {
  const spoken = files
    .filter((file) => file.endsWith('.vue'))
    .flatMap((file) => {
      const template = /\n<template>([^]*)\n<\/template>/.exec(read(file))?.[1] ?? ''
      const plain = template.replaceAll(/<!--[^]*?-->|\{\{[^]*?\}\}/g, '')
      const attributes = [...plain.matchAll(/\s(?:[a-z-]*label|title|placeholder|alt|description)="([^"]+)"/g)]
      const between = plain.replaceAll(/<[a-zA-Z/](?:"[^"]*"|[^<>"])*>/g, '\n').split('\n')
      return [...attributes.map(([, text]) => text!), ...between]
        .map((text) => text.trim())
        .filter((text) => !speakForThemselves.test(text))
        .map((text) => `${file}: ${text}`)
    })
  expect(spoken).toEqual([])
})

test('members of classes are private by the word, not by a sign', () => {
  expect(files.filter((file) => /\bthis\.#\w/.test(read(file)))).toEqual([])
})

/** Elements that hold a whole page or document: the browser asks them anew for every element that comes or goes. */
const wholePage =
  /(?:^|[\s,(>+~}])(?:\*|:root|(?:html|body|[.#][\w-]+-(?:app|editor|canvas|document|viewer|workspace))(?![\w-])[^\s,{>]*):has\(/m

test('no style asks a whole page or document what it has', () => {
  const asking = (readdirSync(join(root, 'src'), { recursive: true }) as string[])
    .filter((file) => /\.(css|vue)$/.test(file))
    .filter((file) => wholePage.test(read(`src/${file}`).replaceAll(/<script[^]*?<\/script>/g, '')))
  expect(asking).toEqual([])
})

/** What lies outside the source: tools that only checks use, and the package's own data. */
const mayBeReached =
  /\/(?:tools\/(?:documents\/(?:kind|connected-application|hands|saved-package|second-opinion\.mjs|transfer)|bench\/benchmark|look\/drawing)|package\.json)$/

test('relative imports stay inside their folder, so that nothing goes round its front door', () => {
  // The folders below these four have front doors of their own.
  const folderOf = (path: string) => /^src\/(?:(?:text|graphics|core|ui)\/)?[^/]+/.exec(path.replaceAll('\\', '/'))?.[0]
  // Tests may reach for what loads late, so as not to wait for it.
  const shipped = files.filter((file) => !/\.(test|bench|fixture)\.ts$/.test(file))
  const escaping = shipped.flatMap((file) =>
    [...read(file).matchAll(/(?:from|import\(|import) ?['"](\.\.\/[^'"]+)['"]/g)]
      .filter(([, path]) => !mayBeReached.test(path!))
      .filter(([, path]) => folderOf(normalize(join(dirname(file), path!))) !== folderOf(file))
      .map(([, path]) => `${file}: ${path}`),
  )
  expect(escaping).toEqual([])
})

/** Commands that stand in neither ribbon nor menus: keys, the list of commands or the frame of all editors offer them. */
const offeredElsewhere = {
  word: 'file.save file.saveAs file.versionHistory format.larger format.smaller format.styles format.alignLeft format.alignCenter format.alignRight format.justify format.heading1 format.heading2 format.heading3 view.comments view.contentControls view.outline view.shortcuts view.compare',
  presentation:
    'file.print file.versionHistory edit.undo edit.redo edit.find insert.smartArt format.copyLook format.pasteLook format.bold format.italic format.underline format.alignLeft format.alignCenter format.alignRight format.justify view.comments',
  spreadsheet:
    'insert.selected edit.deleteSelected insert.today insert.now format.general format.time format.date format.currency format.scientific format.outsideBorders format.noBorders',
  diagram: 'file.print edit.undo edit.redo edit.find',
}

test.each(Object.entries(offeredElsewhere))(
  'commands of %s are joined with the others, stand in ribbon or menus, and have icons on their buttons',
  (editor, elsewhere) => {
    const sources = files.filter(
      (file) => file.startsWith(`src/${editor}/`) && !/\.(test|bench|fixture)\.ts$/.test(file),
    )
    const declarations = sources
      .filter((file) => file.startsWith(`src/${editor}/editor/commands/`))
      .flatMap((file) => read(file).split(/^(?=(?:export )?(?:const|type|interface|(?:async )?function) )/m))
      .map((text) => ({ text, name: /^(?:export )?(?:const|(?:async )?function) (\w+)/.exec(text)?.[1] }))
    const code = sources.map((file) => read(file).replaceAll(/^import [^]*? from '.*'$/gm, '')).join('\n')
    const faults: string[] = []
    for (const { name, text } of declarations) {
      if (!/^(?:export )?const \w+ = (?:\{|\w+Commands\()/.test(text)) continue
      const rows = [...text.matchAll(/^( +)'([a-z]+\.\w+)':([^]*?)(?=^\1\S|^ {0,2}\S)/gm)]
      if (rows.length > 0 && !code.includes(`...${name},`)) faults.push(`${name} isn’t joined`)
      const isOfferedWhole = new RegExp(`(?<!\\.\\.\\.|const | in )\\b${name}\\b(?!\\[|,$)`, 'm').test(code)
      for (const [, , id, facts] of rows) {
        const isNamed = new RegExp(`'${id}'(?!:)`).test(code)
        if (!isNamed && !isOfferedWhole && !elsewhere.split(' ').includes(id!)) faults.push(`${id} has no place`)
        const button = new RegExp(`<Ui\\w+\\b[^<]*(?:(?:[bB]utton|dropdown)\\('${id}'\\)|of ${name}")[^<]*`).exec(
          code,
        )?.[0]
        // What functions for several rows say counts for each. A button that is on or off shows that instead.
        const called = new Set([...facts!.matchAll(/(?:[^.\w]|\.{3})(\w+)\(/g)].map(([, one]) => one))
        const told = declarations.filter(({ name: one }) => called.has(one)).map((one) => one.text)
        const hasIcon = /\bicon="/.test(button ?? '') || [facts, ...told].some((one) => /\b(?:icon|isOn)\b/.test(one!))
        if (button && !hasIcon) faults.push(`${id} has no icon`)
      }
    }
    expect(faults).toEqual([])
  },
)
