/*
 * Checks that settings which belong to this computer can be found in a local window but not in a
 * remote one, using the real section entries of the general and notifications pages.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSettingsRegistry } from '#ui/foundation/settings/settings-registry.ts'
import { findSettingLocation } from '#ui/foundation/settings/settings-entries.ts'
import general from '../general/settings-general.sections.ts'
import notifications from '../notifications/settings-notifications.sections.ts'

test.each(['general.restore-windows', 'general.custom-folder-picker', 'notifications.app-icon-badge'])(
  '%s is offered where it counts: in the windows of this computer, and not in those of another one',
  (id) => {
    onTestFinished(() => void vi.unstubAllGlobals())
    // Built once, before either binding is stubbed, so the two answers can differ only through
    // what is read during the lookup.
    const settings = createSettingsRegistry(new Map(Object.entries({ general, notifications })), () => true)
    const isOffered = (bindingKind: string) => {
      vi.stubGlobal('__native', { bindingKind })
      return findSettingLocation({ settings }, [], id) !== undefined
    }
    expect([isOffered('local'), isOffered('remote')]).toEqual([true, false])
  },
)
