/*
 * Runs remote access from sign-in and pairing to switching off, against a relay, an account
 * service and a push service that the test starts itself. The desk page uses the server's own
 * address, while a paired client goes through the relay's origin with a token of its own. Notices
 * land in that client's `messages`, which the test polls, and their answer keys go back over the
 * relay. The steps build on one another: later checks compare with the address, session and share
 * address that were read once the tunnel was up.
 */
import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { ShowPushMessage } from '#common/remote-access/web-push.ts'
import { connectPageMeta } from '#common/server/http.ts'
import { startAccountService } from './kit/account-service.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { PushServiceStandIn } from './kit/push-service.ts'
import { startRelay } from './kit/relay.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient, pageClientAt } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { skipWithout } from './kit/system-programs.ts'

const patience = { timeout: 120_000, interval: 100 }

test('a phone pairs through the relay and answers an agent from a notice, until it is removed', async ({ skip }) => {
  skipWithout('ssh', skip)
  using relay = await startRelay()
  using accounts = await startAccountService()
  // The relay's route has to be first in the list before the server starts and begins to ask the
  // account service.
  accounts.routes.unshift(relay.route)
  const pushService = new PushServiceStandIn()
  await using hosts = await startHosts([pushService])
  const ask = { do: 'tool', call: { title: 'Run the tests', kind: 'execute' }, permission: {} } as const
  using agent = scriptedAgent({ prompts: { Test: [ask, { do: 'say', text: 'All green.' }] } })
  using repository = await createRepository()
  await using server = await startServer({ env: { ...hosts.env, ...relay.env, ORVANE_ACCOUNT_URL: accounts.url } })
  const desk = await pageClientAt(server.signInAddress)
  const { app } = desk
  const post = (path: string, body: object) =>
    fetch(relay.origin + path, { method: 'POST', body: JSON.stringify(body) })

  expect(await desk.tunnel.enable()).toMatchObject({ status: 'waiting', errorKind: 'needs-sign-in' })
  await app.exchangeAuthCode(accounts.signInAt(await app.getLoginUrl(null, null), accounts.addAccount('ada')))
  // Both ends must agree: the desk calls the tunnel active and the relay holds exactly one
  // forward. A second forward left over from an earlier connection keeps this false.
  const isUp = async () => (await desk.tunnel.getState()).status === 'active' && relay.countForwards() === 1
  await expect.poll(isUp, patience).toBe(true)
  const { url, sessionId, shareUrl } = await desk.tunnel.getState()
  // A browser without a session learns there where it gets one, and nowhere else.
  const firstPageAt = async (host: string) => {
    // Both calls connect to the relay's origin and differ only in the Host header, so a difference
    // between the pages comes from the name that was asked for.
    const [answer] = (await once(get(relay.origin, { headers: { host } }), 'response')) as [IncomingMessage]
    return text(answer)
  }
  expect(await firstPageAt(new URL(url!).host)).toContain(`<meta name="${connectPageMeta}" content="${shareUrl}">`)
  expect(await firstPageAt('127.0.0.1')).not.toContain(connectPageMeta)

  async function pair() {
    const answer = await post('/api/auth/connect', { connectToken: relay.issueConnectToken('id-ada', sessionId!) })
    const { token } = (await answer.json()) as { token: string }
    const client = pageClient(relay.origin, token)
    const browser = pushService.subscribe((await client.tunnel.getPushConfig()).vapidPublicKeyBase64Url)
    expect(await client.tunnel.subscribePush(browser.subscription)).toBe(true)
    return { token, tunnel: client.tunnel, app: client.app, ...browser }
  }
  // One token is for another account, one for another session, and one is no token at all. Each
  // must fail by itself with 401.
  const strangers = [relay.issueConnectToken('id-eve', sessionId!), relay.issueConnectToken('id-ada', 'another'), 'x']
  for (const connectToken of strangers) expect((await post('/api/auth/connect', { connectToken })).status).toBe(401)
  const phone = await pair()
  expect(await phone.app.getConnectionRole()).toBe('client')

  const { command, args } = agent
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', command, args, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const repos = [{ repoId, repoPath, strategy: 'main' as const }]
  async function launchAndHear() {
    const { task } = await app.launchTask({ adapterId: 'custom:a', prompt: 'Test', repos })
    // The task's id in the target tells this task's notices from those of tasks launched before.
    // The first match is taken, which is the question, as the agent asks before it says anything.
    const find = () => phone.messages.find((each) => each.kind === 'show' && each.target.url.includes(task.id))
    await expect.poll(find, patience).toBeDefined()
    return find() as ShowPushMessage
  }
  // The request carries no session token. The answer key from the notice is all that it shows.
  const press = async ({ answerKey: key }: ShowPushMessage, action: string) =>
    (await post('/api/push/answer', { key, action })).json()

  const first = await launchAndHear()
  expect(first).toMatchObject({
    title: 'Test: Needs your permission',
    body: expect.stringMatching(/^Run the tests\nA on .+, main$/),
    target: { appOrigin: url, fallbackUrlWhenOriginMoved: shareUrl },
    actions: [{ action: 'approve' }, { action: 'deny' }],
    badge: 1,
  })
  // The first answer decides. Pressing the other button afterwards must not turn an approval into
  // a denial.
  expect(await press(first, 'approve')).toEqual({ outcome: 'answered' })
  expect(await press(first, 'deny')).toEqual({ outcome: 'already-decided' })
  await expect
    .poll(() => phone.messages.slice(1), patience)
    .toMatchObject([
      { kind: 'withdraw', tag: first.tag, badge: 0 },
      { kind: 'show', title: 'Test: Done', body: 'All green.' },
    ])

  // A second dial is awaited before `isUp`, which could otherwise still be true from the
  // connection that was just cut.
  relay.cut()
  await expect.poll(relay.countDials, patience).toBeGreaterThan(1)
  await expect.poll(isUp, patience).toBe(true)
  // Paired devices keep their address.
  await server.restart()
  await expect.poll(isUp, patience).toBe(true)
  expect(await phone.tunnel.getState()).toMatchObject({ url })
  expect(await phone.tunnel.sendTestPush()).toBe('sent')

  // This question is left open until the device is removed, so that its key fails with `refused`
  // for the removal and not with `already-decided`.
  const second = await launchAndHear()
  const socket = new WebSocket(`${relay.origin.replace('http', 'ws')}/ws?token=${phone.token}`)
  await once(socket, 'open')
  // Listening starts before the removal, as `once` would wait forever for a close that had already
  // happened.
  const closed = once(socket, 'close')
  const [device] = await desk.tunnel.listDevices()
  expect(device).toMatchObject({ role: 'client', connected: true, current: false })
  expect(await desk.tunnel.revokeDevice(device!.id)).toBe(true)
  await closed
  expect(await press(second, 'approve')).toEqual({ outcome: 'refused' })
  await expect(phone.tunnel.getState()).rejects.toThrow('not signed in')
  // The last notice leads to the share address and not to the tunnel's own, where the removed
  // phone has no session any more.
  await expect
    .poll(() => phone.messages.at(-1), patience)
    .toMatchObject({ tag: 'orvane-unpaired', target: { url: shareUrl } })

  const tablet = await pair()
  // Only the push service knows of this at first. The server finds out when its next notice fails,
  // and then drops the subscription.
  tablet.unsubscribe()
  expect(await tablet.tunnel.sendTestPush()).toBe('failed')
  expect(await tablet.tunnel.getPushStatus()).toEqual({ subscribed: false })
  expect(JSON.stringify(await app.getSettings())).not.toMatch(/account-token|vapid|push/i)

  // Paired just before the end, so that switching off has a device to remove and to tell.
  // Afterwards only the owner is listed, and the relay has neither a session nor a forward.
  const laptop = await pair()
  expect(await desk.tunnel.disable()).toEqual({ status: 'off' })
  expect(await desk.tunnel.listDevices()).toMatchObject([{ role: 'owner', current: true }])
  expect(relay.sessions.size).toBe(0)
  await expect.poll(relay.countForwards, patience).toBe(0)
  await expect.poll(() => laptop.messages, patience).toMatchObject([{ target: { url: `${url}/` } }])
}, 600_000)
