/*
 * Texts of a browser pane that a person shares with the agent of a session: its address field,
 * navigation and tabs, the questions that a page asks, and what is shown when there is no page.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * `crashed` speaks of the page, while `lost` speaks of the browser behind it, which has ended or
 * did not start. `leave` and `stay` answer `leaveText`, so they must keep their sides: leaving
 * gives up what was not saved. A width of 1280 and a height of 720 give “The agent looks at 1280 ×
 * 720”.
 */
export const browserPane = {
  'browser.address.label': 'Address',
  'browser.address.placeholder': 'Address, such as localhost:3000',
  'browser.address.refused': 'Only pages with an http or https address can be opened.',
  'browser.agent.viewport': 'The agent looks at {width} × {height}',
  'browser.agent.working': 'The agent is working here',
  'browser.crashed.text': 'This page has crashed.',
  'browser.dialog.leave': 'Leave',
  'browser.dialog.leaveText': 'Leave this page? What was written there and not saved is lost.',
  'browser.dialog.ok': 'OK',
  'browser.dialog.stay': 'Stay',
  'browser.dialog.title': 'The page asks',
  'browser.empty.text':
    'Open a page, such as an app that is being built. The agent of this session can read it and click in it, too.',
  'browser.list.label': 'Choices',
  'browser.lost.text': 'This page was lost, because its browser has ended or could not be started.',
  'browser.nav.forward': 'Forward',
  'browser.nav.reload': 'Load again',
  'browser.nav.stop': 'Stop loading',
  'browser.pane.hide': 'Hide the browser',
  'browser.pane.title': 'Browser',
  'browser.tab.new': 'New tab',
} satisfies MessageCatalog
