/*
 * Runs the settings against a reactive object in place of the host's properties, inside a scope
 * that ends the watchers.
 */
import { expect, test } from 'vitest'
import { computed, effectScope, shallowReactive } from 'vue'
import { useHostSettings } from './host-settings'

test('what a host sets by a call holds until it gives another property', () => {
  const given = shallowReactive({ readonly: false, fileName: 'a.docx', other: 1 })
  const scope = effectScope()
  scope.run(() => {
    const { props, settings } = useHostSettings(given)
    const seen = computed(() => [props.readonly, props.fileName, props.other])
    settings.setReadonly(true)
    settings.setFileName('b.docx')
    expect(seen.value).toEqual([true, 'b.docx', 1])
    // The watcher on `fileName` runs synchronously and drops 'b.docx', so 'c.docx' shows without
    // waiting for a tick.
    given.fileName = 'c.docx'
    given.other = 2
    expect(seen.value).toEqual([true, 'c.docx', 2])
    settings.setReadonly(false)
    expect(seen.value).toEqual([false, 'c.docx', 2])
  })
  scope.stop()
})
