/*
 * Draws SVG texts in a Chromium page and keeps screenshots of them as PNG files. `draw` resizes
 * and refills the one page that all pictures share, so each call is awaited before the next. The
 * app icon comes from its file, the badge from the text below, and the notice icons from React
 * components turned into markup.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import {
  Check,
  ClipboardList,
  KeyRound,
  MessageCircleQuestionMark,
  MessageSquareText,
  Shield,
  ShieldAlert,
  X,
  type LucideIcon,
} from 'lucide-react'
import { chromium } from 'playwright-core'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import type { PushIcon } from '#common/remote-access/web-push.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'

// Makes the pictures in `src/ui/public` that browsers show outside of a page, where they take no SVG. Run it by hand after a
// change: `node_modules/.bin/node scripts/build/draw-icons.ts`.

const folder = fileURLToPath(new URL('../../src/ui/public/', import.meta.url))

/**
 * The type asks for an entry for each `PushIcon`, and its key becomes the file name: `check` gives
 * `notification-icons/check.png`.
 */
const noticeIcons: Record<PushIcon, [icon: LucideIcon, color: string]> = {
  check: [Check, '#2f9e63'],
  question: [MessageCircleQuestionMark, '#12907f'],
  shield: [Shield, '#12907f'],
  'shield-alert': [ShieldAlert, '#c9452f'],
  plan: [ClipboardList, '#12907f'],
  cross: [X, '#c9452f'],
  key: [KeyRound, '#b7791f'],
  prompt: [MessageSquareText, '#12907f'],
}

/** Systems take only the shape of a badge, and give it their own colour. */
const badge = `<svg viewBox="-118 -118 236 236" fill="none" stroke="#fff"><g transform="rotate(-20)">
  <circle r="62" fill="#fff" stroke="none"/><ellipse rx="108" ry="32" stroke-width="14"/></g></svg>`

const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
const page = await browser.newPage()

async function draw(path: string, size: number, svg: string, style = ''): Promise<void> {
  await page.setViewportSize({ width: size, height: size })
  // The rule for `main` stays open here: `style` adds declarations to it, and the brace after
  // `style` closes it. Icons that draw in `currentColor` take the white.
  const layout = 'body{margin:0}main{height:100vh;display:grid;place-items:center;color:#fff;'
  await page.setContent(`<style>${layout}${style}}</style><main>${svg}</main>`)
  // Without `omitBackground` the corners outside a rounded tile would be white instead of
  // transparent.
  await page.screenshot({ path: folder + path, omitBackground: true })
}

await mkdir(`${folder}notification-icons`, { recursive: true })
/**
 * A fixed 256 pixels would overflow the view of 192, so the icon takes the width of the page.
 */
const appIcon = (await readFile(`${folder}icon.svg`, 'utf8')).replace('width="256" height="256"', 'width="100%"')
await draw('pwa-icon-192.png', 192, appIcon)
await draw('pwa-badge-96.png', 96, badge)
for (const [name, [icon, color]] of Object.entries(noticeIcons)) {
  // 104 of 192 pixels leave a margin of 44 on each side.
  const svg = renderToStaticMarkup(createElement(icon, { size: 104, strokeWidth: 2.25 }))
  await draw(`notification-icons/${name}.png`, 192, svg, `background:${color};border-radius:42px`)
}
await browser.close()
