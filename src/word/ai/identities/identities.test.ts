/*
 * Checks through the AI entry points how content controls are tied to records of the host's and
 * how their tags are translated. Each test opens three paragraphs, writes commands and looks at
 * the reported effects, at the stored tags or at both. The first two use a small codec that keeps
 * its key in the tag, the third takes the controls' own ids, and the last sets a tag codec without
 * any identity.
 */
import { expect, test } from 'vitest'
import type { ContentControl } from '@/word/model'
import { openForAi } from '../ai.fixture'
import type { WordAiHostOptions } from '../host/host-options'
import { record, text } from '../schemas'
import { createDocumentIdContentControlIdentity } from './identity-store'

/** Keeps keys behind a bar: "note|key". */
function codecWith(keys: string[]) {
  // "note|a" reads as "a", and a tag without a bar has no key. Writing replaces what follows the
  // first bar, and a tag that starts with "!" refuses a key. Once the keys are used up, generate
  // gives undefined and the store makes a random key.
  return {
    read: ({ tag = '' }: ContentControl) => tag.split('|')[1],
    write: ({ tag = '' }: ContentControl, key: string) =>
      tag.startsWith('!') ? undefined : `${tag.split('|')[0]}|${key}`,
    generate: () => keys.shift(),
  }
}
const open = (options: WordAiHostOptions) => openForAi(['One', 'Two', 'Three'], { resourceOptions: options })
const control = (blockId: string, tag?: string) => ({
  type: 'contentControl.insert',
  blockIds: [blockId],
  ...(tag !== undefined && { tag }),
})
const effect = (operation: string, key: string) =>
  expect.objectContaining({ operation, resource: { type: 'contentControl', key } })

test('the host hears what became of its records', async () => {
  const { write, read, controller } = await open({ contentControlIdentity: codecWith(['a', 'b', 'c']) })
  const made = await write(control('p1', 'note'), control('p2', '!fixed'))
  expect(made['resourceEffects']).toMatchObject({
    contractVersion: 1,
    effects: [effect('CREATE', 'a')],
    omitted: [{ operation: 'CREATE', reason: 'unsupported-tag' }],
  })
  const [first] = (await read({ type: 'context.get', include: ['contentControls'] })).contentControls.items
  expect(first).toMatchObject({ key: 'a', tag: 'note|a' })

  // No control holds p3, so the report is there but has no effects.
  const elsewhere = await write({ type: 'paragraph.setText', blockId: 'p3', text: 'Others' })
  expect(elsewhere['resourceEffects'].effects).toEqual([])
  const inside = await write({ type: 'paragraph.setText', blockId: 'p1', text: 'Ones' })
  expect(inside['resourceEffects'].effects).toEqual([effect('UPDATE', 'a')])
  // The new tag names no key, so the old one is added to it: "other" is stored as "other|a".
  const retagged = await write({ type: 'contentControl.update', id: first.id, tag: 'other' })
  expect(retagged['resourceEffects'].effects).toEqual([effect('UPDATE', 'a')])
  expect(controller.getDocument().contentControls[0]!.tag).toBe('other|a')
  // "x|b" reads as key "b" while the control has "a", and a tag may not change the key.
  await expect(write({ type: 'contentControl.update', id: first.id, tag: 'x|b' })).rejects.toThrow(/keeps its identity/)
  const gone = await write({ type: 'contentControl.unwrap', id: first.id })
  expect(gone['resourceEffects'].effects).toEqual([effect('DELETE', 'a')])
})

test('a host that fails stops what it is asked for first, and nothing that is done', async () => {
  const codec = codecWith(['a'])
  const { write, controller } = await open({ contentControlIdentity: codec })
  await write(control('p1', 'note'))
  // The store calls the codec object anew each time, so replacing its method here takes effect in
  // the open editor.
  codec.read = () => {
    throw new Error('No key today')
  }
  // Setting text asks nothing of the codec beforehand. Its failure first shows when effects are
  // collected, after the write, which therefore stands.
  const written = await write({ type: 'paragraph.setText', blockId: 'p1', text: 'Ones' })
  expect(written['resourceEffects']).toMatchObject({
    effects: [],
    reportingError: { code: 'identity-policy-failed', message: 'No key today' },
  })
  // Stamping a new control calls write and not read, so write has to fail too for the insertion to
  // be stopped.
  codec.write = codec.read
  const revision = controller.getRevision()
  await expect(write(control('p3'))).rejects.toMatchObject({ code: 'IdentityPolicyFailed' })
  expect(controller.getRevision()).toBe(revision)
})

test('controls can be known by their own ids', async () => {
  const { write, controller } = await open({ contentControlIdentity: createDocumentIdContentControlIdentity() })
  const { resourceEffects } = await write(control('p1'))
  expect(resourceEffects.effects).toEqual([effect('CREATE', controller.getDocument().contentControls[0]!.id)])
})

test('tags are shown and taken back as the host wants', async () => {
  const tagCodec = {
    schema: record({ role: text('Part that it plays.') }),
    // The prefix "role:" has five characters, so "role:tenant" is shown as the role "tenant".
    project: ({ tag = '' }: ContentControl) => (tag === 'secret' ? { hidden: true } : { tag: { role: tag.slice(5) } }),
    decode: (shown: unknown) => `role:${(shown as { role: string }).role}`,
  }
  const { write, read, controller } = await open({ tagCodec })
  await write({ type: 'contentControl.insert', blockIds: ['p1'], tag: { role: 'tenant' } })
  // Going straight to the controller leaves the tag codec out and stores "secret" as it is; the
  // read below then must not list this control.
  controller.execute({ type: 'contentControl.insert', blockIds: ['p2'], tag: 'secret' })
  const { contentControls } = await read({ type: 'context.get', include: ['contentControls'] })
  expect(contentControls.items).toMatchObject([{ tag: { role: 'tenant' } }])
  const update = { type: 'contentControl.update', id: contentControls.items[0].id }
  // The shown tag decodes to "role:tenant", which is stored already, so nothing is left to write.
  expect(await write({ ...update, tag: { role: 'tenant' } })).toMatchObject({ noop: true })
  // With a tag codec, a bare string no longer fits the schema, and the error names the field.
  await expect(write({ ...update, tag: 'tenant' })).rejects.toMatchObject({ path: 'commands[0].tag' })
  await write({ ...update, tag: { role: 'owner' } })
  expect(controller.getDocument().contentControls[0]!.tag).toBe('role:owner')
})
