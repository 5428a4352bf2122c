/*
 * Puts a shell script in the place of PowerShell and checks what it is given. The script saves its
 * input as `shown` or `removed`, depending on the command line, and the test compares those files
 * with what it asked for.
 */
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createTestLogger } from '../chromium/testing/test-shell.ts'
import { createWindowsNotifications } from './windows-notifications.ts'

const powerShell = windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe')

test.runIf(process.platform === 'linux')(
  'Windows gets what an agent wrote as text, and is never asked to show what leads nowhere',
  async () => {
    // Text from the title on the command line would bring `rm` there and end in exit code 3. The
    // same goes for any word with these letters in the real script, such as "Format".
    using folder = temporaryFolder({
      [powerShell]: `#!/bin/sh
        case "$*" in *rm*) exit 3;; *History.Remove*) file=removed;; *) file=shown;; esac
        printf %s "$ORVANE_INPUT" > "$OUT/$file"`,
    })
    chmodSync(join(folder.path, powerShell), 0o755)
    vi.stubEnv('PATH', `${folder.path}:${process.env.PATH}`)
    vi.stubEnv('OUT', folder.path)
    onTestFinished(() => void vi.unstubAllEnvs())
    const given = (file: string) => JSON.parse(readFileSync(join(folder.path, file), 'utf8')) as Record<string, string>

    const notify = createWindowsNotifications(createTestLogger())
    const closed = vi.fn<() => void>()
    const title = '</text>"; rm $(x) \u0000\u001B[1m & ü 🎉'
    const shown = await notify({ title, body: 'two\nlines', silent: true, link: 'orvane://task/1', onClose: closed })
    // Markup characters become numeric references, `<` turning into `&#60;`, while NUL and escape
    // vanish, since XML 1.0 allows them in no form.
    expect(given('shown').toast).toBe(
      '<toast activationType="protocol" launch="orvane://task/1"><visual><binding template="ToastGeneric">' +
        '<text>&#60;/text&#62;&#34;; rm $(x) [1m &#38; ü 🎉</text><text>two\nlines</text>' +
        '</binding></visual><audio silent="true"/></toast>',
    )
    shown!.close()
    expect(closed).toHaveBeenCalledOnce()
    // The removal is a process of its own, so its file may appear later than `onClose` is called.
    await expect.poll(() => given('removed').tag).toBe(given('shown').tag)
    expect(await notify({ title })).toBeNull()
  },
)
