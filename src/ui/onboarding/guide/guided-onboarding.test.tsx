import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useGuidedOnboardingState } from './guided-onboarding.ts'

function Guide() {
  const { record, end } = useGuidedOnboardingState()
  return (
    <>
      <p>{record?.start ? 'At work' : 'Guided'}</p>
      <button type="button" onClick={() => end('completed')}>
        Begin
      </button>
    </>
  )
}

test('a newcomer gets out of the guide even if that can’t be stored', async () => {
  const setSetting = async () => {
    throw new Error('The disk is full')
  }
  await openTestWindow({ pages: { dashboard: Guide }, client: { app: { setSetting } } })
  await expect.element(page.getByText('Guided')).toBeVisible()
  await page.getByRole('button', { name: 'Begin' }).click()
  await expect.element(page.getByText('How far you came could not be stored')).toBeVisible()
  await expect.element(page.getByText('At work')).toBeVisible()
})
