/*
 * Runs the real compiler with the Vue mapper over small components written to a cache folder, and
 * compares the errors it prints with the places where faults were planted. A table pairs each
 * faulty template with the text at fault and an error code, from which both the component files
 * and the expected lines are made. One further component uses the same features correctly and must
 * add nothing to the output. The second test adds a template that can't be parsed, so it relies on
 * the folder that was filled before the first.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { root } from '../root.mjs'

/** The compiler names files by their real place, also where `node_modules` is a link. */
const folder = join(realpathSync(join(root, 'node_modules')), '.cache/vue-mapper-test')

/**
 * The component that the templates use. It declares a generic property, an event, a model, a slot
 * and an exposed method, so that wrong use of each can be told from right use.
 */
const child = `<script setup lang="ts" generic="T extends string | number">
defineProps<{ label: string; size?: number; lang?: 'en' | 'zh'; options?: readonly T[] }>()
defineEmits<{ pick: [value: T] }>()
const open = defineModel<boolean>('open')
defineSlots<{ row(props: { index: number }): unknown }>()
defineExpose({ focus(): void {} })
</script>
<template><slot name="row" :index="open ? 1 : 0" /></template>
`

/** A template, where the fault stands in it (its last occurrence), and the compiler's error code. */
const faults = {
  missingProperty: ['<Child />', 'Child', 2345],
  wrongPropertyType: ['<Child label="a" :size="\'b\'" />', 'size', 2322],
  ownTypeOfCommonAttribute: ['<Child label="a" lang="fr" />', 'lang', 2322],
  unknownProperty: ['<Child label="a" sise="3" />', 'sise', 2353],
  unknownComponent: ['<Chidl label="a" />', 'Chidl', 2339],
  unknownDirective: ['<p v-foo="1" />', 'v-foo', 2339],
  unknownName: ['<p>{{ titel }}</p>', 'titel', 2339],
  wrongCall: ['<p>{{ twice("a") }}</p>', '"a"', 2345],
  possiblyUndefined: ['<p>{{ items[0].length }}</p>', 'items[0]', 2532],
  genericEvent: ['<Child label="a" :options="[1]" @pick="(v) => v.trim()" />', 'trim', 2339],
  unknownSlot: ['<Child label="a"><template #rwo /></Child>', 'rwo', 2339],
  slotProperty: ['<Child label="a"><template #row="{ index }">{{ index.trim() }}</template></Child>', 'trim', 2339],
  modelType: ['<Child label="a" v-model:open="title" />', 'open', 2322],
  refMember: ['<Child ref="child" label="a" @click="child?.blur()" />', 'blur', 2339],
  listItem: ['<p v-for="item in items" :key="item">{{ item.foo }}</p>', 'foo', 2339],
  scriptName: ['<p />', 'missing', 2304],
} satisfies Record<string, [template: string, at: string, code: number]>

/**
 * No expected line names `Sound.vue`, so any error reported there makes the comparison fail.
 */
const sound = `<Child v-for="(item, index) in items" v-model:open="open" :key="item" aria-label="x" data-kind="y" title="z" label="a" :options="items"
  @pick="(v) => v.trim()" @click="open = !open"><template #row="{ index: row }">{{ twice(row + index) }} {{ title }}</template></Child>`

function component(template: string, script = '') {
  return `<script setup lang="ts">
import { ref, useTemplateRef } from 'vue'
import Child from './Child.vue'
const title = 'a'
const items: string[] = []
const open = ref(false)
const child = useTemplateRef('child')
const twice = (value: number) => value * 2
defineExpose({ title, items, open, child, twice, Child })
${script}</script>
<template>
${template}
</template>
`
}

/**
 * Gives the compiler's error lines, or an empty list when it exits with 0. A late start of the
 * mapper is tried again, up to five runs in all; after the last, its error is returned like any
 * other and fails the test.
 */
function check(attempts = 5): readonly string[] {
  try {
    execFileSync(
      process.execPath,
      [join(root, 'node_modules/typescript7/bin/tsc'), '-p', folder, '--runExternalCode', '--pretty', 'false'],
      { cwd: folder, encoding: 'utf8' },
    )
    return []
  } catch (error) {
    // A failing exit code makes `execFileSync` throw, with the output on the error. Indented lines
    // merely continue the message above them and are dropped.
    const lines = (error as { stdout: string }).stdout.split('\n').filter((line) => /^\S/.test(line))
    // On a very busy machine the mapper may not start within the few seconds that the compiler gives it.
    const startedTooLate = lines.some((line) => line.startsWith('error TS18099:'))
    return startedTooLate && attempts > 1 ? check(attempts - 1) : lines
  }
}

beforeAll(() => {
  mkdirSync(folder, { recursive: true })
  const settings = {
    extends: join(root, 'tsconfig.types.json'),
    include: ['*.vue', join(root, 'src/vue-attributes.d.ts')],
    compilerOptions: { incremental: false, types: [], paths: {} },
  }
  writeFileSync(join(folder, 'tsconfig.json'), JSON.stringify(settings))
  writeFileSync(join(folder, 'Child.vue'), child)
  writeFileSync(join(folder, 'Sound.vue'), component(sound))
  for (const [name, [template]] of Object.entries(faults)) {
    writeFileSync(join(folder, `${name}.vue`), component(template, name === 'scriptName' ? 'missing()\n' : ''))
  }
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test('finds each fault of a template where it stands, and none in sound components', () => {
  const found = check()
  const expected = Object.entries(faults).map(([name, [template, at, code]]) => {
    const lines = component(template, name === 'scriptName' ? 'missing()\n' : '').split('\n')
    const line = lines.findLastIndex((text) => text.includes(at))
    return `${name}.vue(${line + 1},${lines[line]!.lastIndexOf(at) + 1}): error TS${code}`
  })
  // Cuts the wording off each message but keeps lines of another form whole, so that they show up
  // as differences. Both sides are sorted, as the compiler's order needn't be the table's.
  expect(found.map((line) => /^.*?: error TS\d+/.exec(line)?.[0] ?? line).sort()).toEqual(expected.sort())
})

test('refuses a template that cannot be parsed', () => {
  const file = join(folder, 'OpenTag.vue')
  // The unclosed `<p>` follows the nine characters of `<section>`, hence column 10. The faulty
  // components are still in the folder, yet this is the sole error expected: it is reported
  // instead of theirs.
  writeFileSync(file, component('<section><p></section>'))
  expect(check()).toEqual(['OpenTag.vue(12,10): error vue1: Element is missing end tag.'])
  rmSync(file)
})
