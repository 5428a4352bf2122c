/*
 * Checks which picker answers, the one of the desktop or the app's own, for each kind of window
 * and preference. A small page calls the three ways of asking and collects their promises, and a
 * fake picker flow gives answers from which its options can be read. The answers of the two
 * pickers differ, so the collected list tells which one was used.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import directoryPicker from './directory-picker.provider.tsx'

const own = [{ key: 'repos.useCustomFolderPicker', value: 'true' }]
const dialog = { showOpenDirectory: async () => '/desktop', showOpenFile: async () => '/desktop/a.txt' }
const fail = () => Promise.reject(new Error('Scripts are forbidden'))
const broken = { showOpenDirectory: fail, showOpenFile: fail }

/**
 * The answers stand in the order of the buttons. The own picker joins the default path and its
 * mode, so '/home' and 'directory' give '/home/directory', while an attachment comes back as an
 * uploaded file.
 */
const answers = {
  own: ['/home/directory', { kind: 'upload', files: [expect.any(File)] }, '/home/file-path'],
  desktop: ['/desktop', { kind: 'path', path: '/desktop/a.txt' }, '/desktop/a.txt'],
}

test.each([
  { name: 'a window of this machine asks with the desktop', native: { bindingKind: 'local', dialog }, asks: 'desktop' },
  { name: 'a person can prefer the own picker', native: { bindingKind: 'local', dialog }, settings: own, asks: 'own' },
  { name: "another machine's folders need the own picker", native: { bindingKind: 'remote', dialog }, asks: 'own' },
  { name: 'so does a browser', native: undefined, asks: 'own' },
  { name: 'it steps in for a desktop that fails', native: { bindingKind: 'local', dialog: broken }, asks: 'own' },
] as const)('$name', async ({ native, asks, ...more }) => {
  const picks: Promise<unknown>[] = []
  function Page() {
    const { pick, pickAttachment, pickFilePath, usesCustomPicker } = useDirectoryPicker()
    const buttons = { pick, pickAttachment, pickFilePath }
    return (
      <>
        <p>{usesCustomPicker ? 'own' : 'desktop'}</p>
        {Object.entries(buttons).map(([name, ask]) => (
          <button key={name} onClick={() => picks.push(ask({ defaultPath: '/home' }))}>
            {name}
          </button>
        ))}
      </>
    )
  }
  await openTestWindow({
    pages: { dashboard: Page },
    providers: [directoryPicker],
    native,
    client: { app: { getSettings: async () => ('settings' in more ? more.settings : []) } as never },
    flows: {
      'directory-picker': ({ options: { defaultPath, mode, takesUploads }, onPick, onUpload }) => (
        <button
          style={{ position: 'fixed', top: 200 }}
          onClick={() => (takesUploads ? onUpload([new File([], 'a.txt')]) : onPick(`${defaultPath}/${mode}`))}
        >
          Choose
        </button>
      ),
    },
  })
  // A failing desktop dialog is noticed only when it is asked. Until then the page still announces
  // 'desktop', although the own picker gives the answers in the end.
  const promised = native?.dialog === broken ? 'desktop' : asks
  await expect.element(page.getByText(promised, { exact: true })).toBeVisible()
  for (const name of ['pick', 'pickAttachment', 'pickFilePath']) {
    // Each question is answered before the next is asked, because a second one would settle the
    // first with undefined.
    await page.getByRole('button', { name, exact: true }).click()
    if (asks === 'own') await page.getByRole('button', { name: 'Choose' }).click()
  }
  expect(await Promise.all(picks)).toEqual(answers[asks])
})
