/*
 * Starts real servers to test their life cycle: signing in, a kill with a restart on the same
 * port, and the report of an end that the test didn't ask for.
 */
import { existsSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startBrowser } from './browser.ts'
import { startServer } from './server.ts'

test('a page signs in to a started server, and again after the server was killed and restarted', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.locator('[data-app-shell]').waitFor()
  expect(existsSync(server.dataDir)).toBe(true)

  const { origin } = server
  await server.kill()
  await expect(page.reload()).rejects.toThrow('ERR_CONNECTION_REFUSED')
  await server.restart()
  expect(server.origin).toBe(origin)
  // As in a browser that gets the page over plain HTTP from another machine.
  await page.addInitScript(() => Reflect.deleteProperty(Crypto.prototype, 'randomUUID'))
  // The restart has brought a new sign-in address, so it is read from the server again.
  await page.goto(server.signInAddress)
  await page.locator('[data-app-shell]').waitFor()
}, 180_000)

test('a server that somebody else ends is told of', async () => {
  const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => complain.mockRestore())
  await using server = await startServer()
  await server.restart()
  expect(complain).not.toHaveBeenCalled()
  // This goes past `server.kill()`, which would mark the end as asked for, as `restart()` did
  // above without a complaint. The report follows only once the exit is noticed, hence the wait.
  process.kill(server.program.pid, 'SIGKILL')
  await vi.waitFor(() => expect(complain).toHaveBeenCalledWith(expect.stringContaining('with SIGKILL')))
})
