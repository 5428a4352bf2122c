/*
 * Turns raw SVG text into React components that draw in the current text colour. For most marks,
 * path data is pulled out of the icon file, scaled into a box and wrapped in a new svg element, so
 * the file's own colours and attributes are left behind. Marks with a drawing of their own skip
 * the extraction, and the bot wraps a ready-made icon. The marks test renders each runtime export
 * as a component, so a helper exported from here would be rendered too.
 */
import antigravity from '@lobehub/icons-static-svg/icons/antigravity.svg?raw'
import grok from '@lobehub/icons-static-svg/icons/grok.svg?raw'
import openAi from '@lobehub/icons-static-svg/icons/openai.svg?raw'
import azureDevOps from '@mdi/svg/svg/microsoft-azure-devops.svg?raw'
import { Bot } from 'lucide-react'
import type { ComponentProps, ComponentType, ReactNode } from 'react'
import anthropic from 'simple-icons/icons/anthropic.svg?raw'
import asana from 'simple-icons/icons/asana.svg?raw'
import bitbucket from 'simple-icons/icons/bitbucket.svg?raw'
import cursor from 'simple-icons/icons/cursor.svg?raw'
import gitHub from 'simple-icons/icons/github.svg?raw'
import copilot from 'simple-icons/icons/githubcopilot.svg?raw'
import gitLab from 'simple-icons/icons/gitlab.svg?raw'
import jira from 'simple-icons/icons/jira.svg?raw'
import linear from 'simple-icons/icons/linear.svg?raw'
import openCode from 'simple-icons/icons/opencode.svg?raw'
import pi from 'simple-icons/icons/pi.svg?raw'
import trello from 'simple-icons/icons/trello.svg?raw'

/** A mark has the text's colour. Without an `aria-label` it is only an ornament. */
export interface MarkProps extends Omit<ComponentProps<'svg'>, 'children'> {
  /**
   * Used for both width and height; 16 when left out.
   */
  size?: number | string
}

export type Mark = ComponentType<MarkProps>

const createMark = (viewBox: string, drawing: ReactNode): Mark =>
  function BrandMark({ size = 16, ...props }) {
    // The caller's props are spread after these, so a role or aria-hidden given from outside wins.
    const meaning = props['aria-label'] ? { role: 'img' } : { 'aria-hidden': true }
    return (
      <svg viewBox={viewBox} width={size} height={size} fill="currentColor" {...meaning} {...props}>
        {drawing}
      </svg>
    )
  }

/** The icon sets draw with paths alone, in a box of 24. */
const drawPaths = (svg: string, transform: string) => (
  <g transform={transform} fillRule={svg.includes('evenodd') ? 'evenodd' : undefined}>
    {Array.from(svg.matchAll(/\sd="([^"]+)"/g), ([, path]) => (
      <path key={path} d={path} />
    ))}
  </g>
)

/**
 * Source paths span 24 units, so a box of 16 scales them by 16/24 and the point 24 lands on 16; a
 * box of 24 scales by 1. As the view box shrinks along with the paths, both choices look equally
 * large at the same size.
 */
const fromIconSet = (svg: string, box: 16 | 24) => createMark(`0 0 ${box} ${box}`, drawPaths(svg, `scale(${box / 24})`))

export const AnthropicMark = fromIconSet(anthropic, 24)
export const GrokMark = fromIconSet(grok, 16)
export const PiMark = fromIconSet(pi, 16)
export const AntigravityMark = fromIconSet(antigravity, 16)
export const CursorMark = fromIconSet(cursor, 24)
export const OpenAIMark = fromIconSet(openAi, 24)
export const CopilotMark = fromIconSet(copilot, 24)
export const LinearMark = fromIconSet(linear, 16)
export const GitHubMark = fromIconSet(gitHub, 16)
export const GitLabMark = fromIconSet(gitLab, 16)
export const AzureDevOpsMark = fromIconSet(azureDevOps, 24)
export const BitbucketMark = fromIconSet(bitbucket, 16)
export const TrelloMark = fromIconSet(trello, 16)
export const AsanaMark = fromIconSet(asana, 24)
export const JiraMark = fromIconSet(jira, 24)

/**
 * The transform applies from right to left: x is moved by -2 and then multiplied by 12, so 2 to 22
 * becomes 0 to 240, while y from 0 to 24 becomes 0 to 300. The faint square comes first and so
 * lies beneath the paths.
 */
export const OpenCodeMark = createMark(
  '0 0 240 300',
  <>
    <rect x={60} y={120} width={120} height={120} opacity={0.25} />
    {drawPaths(openCode, 'scale(12 12.5) translate(-2)')}
  </>,
)

/** For Auggie. */
export const DiamondMark = createMark('0 0 16 16', <path fillRule="evenodd" d="M8 0l8 8-8 8-8-8zM8 5l3 3-3 3-3-3z" />)

/** For agents without a brand, such as a person's own. */
export const AgentBotMark: Mark = ({ size = 16, ...props }) => (
  <Bot size={size} {...(props['aria-label'] && { role: 'img' })} {...props} />
)
