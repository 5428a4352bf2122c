import type { ReactNode } from 'react'
import { BootSky } from './boot-fallback.tsx'
import './notice-screen.css'

/** Stands in the place of a page that can't be shown, and says what to do. */
export function NoticeScreen({ title, detail, children }: { title: string; detail: string; children?: ReactNode }) {
  return (
    <main className="boot" data-slot="notice-screen">
      <BootSky />
      <div className="notice-screen-text" role="alert">
        <h1>{title}</h1>
        <p>{detail}</p>
        {children}
      </div>
    </main>
  )
}
