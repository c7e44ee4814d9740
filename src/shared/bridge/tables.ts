import { agentChat } from './agent-chat.js'
import { agentFrame } from './agent-frame.js'
import { agentProject } from './agent-project.js'
import { appearance } from './appearance.js'
import { browser } from './browser.js'
import { hub } from './hub.js'
import type {
  Alias,
  EventOperation,
  NoticeOperation,
  Operation,
  QueryOperation,
  RequestOperation,
} from './operations.js'
import { setup } from './setup.js'
import { usagePopover } from './usage-popover.js'
import { voice } from './voice.js'
import { wrenfieldDesktop } from './web-app.js'

export const agent = { ...agentFrame, ...agentChat, ...agentProject }

/** The objects of the app's own pages; the same six for each. */
export const APP_PAGE_OBJECTS = { appearance, usagePopover, agent, hub, voice, setup }

/** Every object that a page can see. An operation's full name is written "agent.openTask". */
export const BRIDGE = { ...APP_PAGE_OBJECTS, browser, wrenfieldDesktop }
type Bridge = typeof BRIDGE

type FullName = { [Table in keyof Bridge]: `${Table}.${keyof Bridge[Table] & string}` }[keyof Bridge]
type Declared<Name extends FullName> = Name extends `${infer Table extends keyof Bridge}.${infer Short}`
  ? Bridge[Table][Short & keyof Bridge[Table]]
  : never
type NamesOf<Kind extends Operation['kind']> = {
  [Name in FullName]: Declared<Name> extends Alias ? never : Declared<Name> extends { kind: Kind } ? Name : never
}[FullName]

export type RequestName = NamesOf<'request'>
export type NoticeName = NamesOf<'notice'>
export type EventName = NamesOf<'event'>
export type QueryName = NamesOf<'query'>

/** The main process validates every value itself: what a page sends is unknown, whatever the table declares. */
type Unknowns<Values extends unknown[]> = { [Index in keyof Values]: unknown }

export type RequestHandler<Name extends RequestName, Event> =
  Declared<Name> extends RequestOperation<infer Values, infer Answer>
    ? (event: Event, ...values: Unknowns<Values>) => Answer | Promise<Answer>
    : never
export type NoticeListener<Name extends NoticeName, Event> =
  Declared<Name> extends NoticeOperation<infer Values> ? (event: Event, ...values: Unknowns<Values>) => void : never
export type QueryAnswer<Name extends QueryName> = Declared<Name> extends QueryOperation<infer Answer> ? Answer : never
/** The arguments of `send` after the name: none for an event without payload. */
export type EventPayload<Name extends EventName> =
  Declared<Name> extends EventOperation<infer Payload>
    ? [Payload] extends [undefined]
      ? []
      : [payload: Payload]
    : never
export type SendEvent = <Name extends EventName>(name: Name, ...payload: EventPayload<Name>) => void
