/*
 * Drives the calendar client against scripted Google answers. A test hands `clientOver` a function
 * from request to answer, calls the client, then checks the parsed result or the failure.
 * `requests` and `writes()` show what was sent, so a test can also prove that a refused change
 * went no further than its read. The cases share one event resource and one draft, and vary them
 * by spreading overrides over them.
 */
import { eventDraftSchema } from '@assistant/domain/calendar'
import { describe, expect, test } from 'vitest'
import { clientOver } from '../../test/google.ts'

/**
 * A sparse resource: without a title or a zone, it makes the defaults show. The second guest has
 * no `email`, as when Google hides an address. The ETag's inner quotes belong to its value.
 */
const event = {
  id: 'e',
  etag: '"1"',
  start: { dateTime: '2030-05-01T09:00:00Z' },
  end: { dateTime: '2030-05-01T10:00:00Z' },
  attendees: [{ email: 'a@x.com', responseStatus: 'accepted' }, { displayName: 'hidden' }],
}
/**
 * The start ends at the minute and the end has seconds. The client has to add `:00` to the first
 * before it is sent.
 */
const draft = eventDraftSchema.parse({
  title: '例会',
  start: '2030-05-01T09:00+08:00',
  end: '2030-05-01T10:00:30+08:00',
  timeZone: 'Asia/Shanghai',
})

describe('reading', () => {
  test('calendars are read page by page, but not for ever', async () => {
    // `next` gets the page token of the request, which is null for the first, and returns the
    // token to offer next. `undefined` ends the list.
    const paged = (next: (token: string | null) => string | undefined) =>
      clientOver(({ url }) => ({
        items: [{ id: 'c', summary: 'theirs', summaryOverride: 'mine', accessRole: 'owner' }],
        nextPageToken: next(url.searchParams.get('pageToken')),
      }))
    // The override wins over the summary, and the zone missing from the answer becomes UTC.
    const calendar = { id: 'c', name: 'mine', timeZone: 'UTC', accessRole: 'owner' }
    expect(await paged((token) => (token ? undefined : 'two')).client.listCalendars()).toEqual([calendar, calendar])

    // A token that comes back is noticed at the second answer, so 2 requests. Tokens that keep
    // growing (`null+`, `null++`) are all new: the first page and 10 followed ones make 11
    // requests, and the eleventh answer's token is refused.
    for (const [{ client, requests }, pages] of [
      [paged(() => 'same'), 2],
      [paged((token) => `${token}+`), 11],
    ] as const) {
      await expect(client.listCalendars()).rejects.toThrow('pagination limit')
      expect(requests).toHaveLength(pages)
    }
  })

  test('a page runs for 31 days from midnight, in the zone of the calendar unless an event has its own', async () => {
    // The all-day event names its own zone, which wins over the calendar's Asia/Tokyo. The timed
    // one has none and takes Tokyo.
    const day = { id: 'd', start: { date: '2030-05-02', timeZone: 'UTC' }, end: { date: '2030-05-03' } }
    const { client, requests } = clientOver(() => ({ items: [event, day], timeZone: 'Asia/Tokyo' }))
    expect(await client.listEventsPage()).toMatchObject({
      truncated: false,
      events: [
        { title: '(Untitled event)', allDay: false, timeZone: 'Asia/Tokyo', attendees: ['a@x.com'] },
        { allDay: true, start: '2030-05-02', end: '2030-05-03', timeZone: 'UTC' },
      ],
    })
    const bound = (name: string) => new Date(String(requests[0]?.url.searchParams.get(name)))
    // `toTimeString` speaks in this machine's zone, the one in which the default midnight is
    // taken.
    expect(bound('timeMin').toTimeString()).toMatch(/^00:00:00/)
    // 31 × 24 = 744 hours. The span is added in milliseconds, so it stays the same when clocks
    // change in between.
    expect(bound('timeMax').getTime() - bound('timeMin').getTime()).toBe(744 * 3_600_000)
  })

  test('only what the user themselves has declined is marked', async () => {
    const invited = (id: string, ...attendees: object[]) => ({ ...event, id, attendees })
    // `self` marks the user's own entry. The shared event has no such entry, so its guest's answer
    // says nothing about the user.
    const [me, other] = [{ email: 'me@x.com', self: true }, { email: 'a@x.com' }]
    const no = { responseStatus: 'declined' }
    const items = [invited('no', other, { ...me, ...no }), invited('theirs', { ...other, ...no }, me), event]
    const events = await clientOver(() => ({ items })).client.listEvents()
    // The member is left out rather than set to false, hence `undefined`.
    expect(events.map(({ declined }) => declined)).toEqual([true, undefined, undefined])
  })

  test('an event with a zone of its own has the times that clocks show there', async () => {
    // Both times carry the calendar's offset of +08:00, whatever zone is named beside them.
    const at = (dateTime: string, timeZone?: string) => ({ dateTime: `2030-05-01T${dateTime}+08:00`, timeZone })
    // 16:00+08:00 is 08:00 UTC, or 10:00 in Berlin's summer time. 18:00+08:00 is 10:00 UTC, or
    // 11:00 in London. Start and end are converted separately, while the event's `timeZone` is
    // that of its start.
    const flight = { ...event, start: at('16:00:00', 'Europe/Berlin'), end: at('18:00:00', 'Europe/London') }
    // `Office time` is no zone that can be converted to, so the time stays as it came. The end
    // names none and falls back to the start's, with the same result.
    const imported = { ...event, start: at('16:00:00', 'Office time'), end: at('18:00:00') }
    // UTC is taken as no place's clock: the times keep +08:00, though the zone is still reported.
    const invitation = { ...event, start: at('16:00:00', 'UTC'), end: at('18:00:00', 'UTC') }
    const { client } = clientOver(() => ({ items: [flight, imported, invitation], timeZone: 'Asia/Shanghai' }))
    expect(await client.listEvents()).toMatchObject([
      { start: '2030-05-01T10:00:00+02:00', end: '2030-05-01T11:00:00+01:00', timeZone: 'Europe/Berlin' },
      { start: '2030-05-01T16:00:00+08:00', end: '2030-05-01T18:00:00+08:00' },
      { start: '2030-05-01T16:00:00+08:00', end: '2030-05-01T18:00:00+08:00', timeZone: 'UTC' },
    ])
  })

  // Either sign is enough: 101 items without a token are cut to 100, and a single item with a
  // token is passed on whole.
  test.each([
    [{ items: Array(101).fill(event) }, 100],
    [{ items: [event], nextPageToken: 'more' }, 1],
  ])('a page says that there is more', async (page, length) => {
    expect(await clientOver(() => page).client.listEventsPage()).toMatchObject({ truncated: true, events: { length } })
  })

  // The first three ranges fail before a request is made; the third spans 367 days. The last is
  // fine by itself, but the event answered has a timed start and an end with just a date.
  test.each([
    [{ timeMin: '2030-05-01T00:00:00' }, 'Invalid calendar timeMin'],
    [{ timeMax: '2030-05-01' }, 'Invalid calendar timeMax'],
    [{ timeMin: '2030-05-01T00:00:00Z', timeMax: '2031-05-03T00:00:00Z' }, 'at most 366 days'],
    [{}, 'Invalid Google event time range'],
  ])('%j fails', async (range, message) => {
    const { client } = clientOver(() => ({ items: [{ ...event, end: { date: '2030-05-02' } }] }))
    await expect(client.listEvents(range)).rejects.toThrow(message)
  })
})

describe('writing', () => {
  test('attendees are told, and a change names its version and clears the other form of time', async () => {
    // A deletion is answered with 204 and no body, so the client must not need one.
    const { client, writes } = clientOver(({ method }) =>
      method === 'DELETE' ? new Response(null, { status: 204 }) : event,
    )
    // The answer names no zone, so the draft's is used.
    expect(await client.createEvent(draft)).toMatchObject({ id: 'e', timeZone: 'Asia/Shanghai' })
    await client.updateEvent('e', { ...draft, allDay: true, start: '2030-05-01', end: '2030-05-02' }, '"1"')
    await client.updateEvent('e', draft, '"1"')
    await client.deleteEvent('primary', 'e', '"1"')

    const timed = { dateTime: '2030-05-01T09:00:00+08:00', timeZone: 'Asia/Shanghai' }
    // The reads that come before a change are not among the writes. A deletion has no body, and
    // `{}` stands in so that its `start` is `undefined`.
    const sent = writes().map(({ method, url, headers, body = '{}' }) => [
      method + url.search,
      new Headers(headers).get('If-Match'),
      JSON.parse(String(body)).start,
    ])
    // A new event has no version to name and no other form of time to clear. A PATCH is merged
    // into the event, so there the unused form is sent as null.
    expect(sent).toEqual([
      ['POST?sendUpdates=all', null, timed],
      ['PATCH?sendUpdates=all', '"1"', { date: '2030-05-01', dateTime: null }],
      ['PATCH?sendUpdates=all', '"1"', { ...timed, date: null }],
      ['DELETE?sendUpdates=all', '"1"', undefined],
    ])
  })

  test.each([
    [['A@x.com'], undefined],
    [
      ['a@x.com', 'b@x.com'],
      [...event.attendees, { email: 'b@x.com' }],
    ],
    [['b@x.com'], [{ displayName: 'hidden' }, { email: 'b@x.com' }]],
  ])('the guests %j', async (attendees, sent) => {
    const { client, writes } = clientOver(() => event)
    await client.updateEvent('e', { ...draft, attendees }, '"1"')
    expect(JSON.parse(String(writes()[0]?.body)).attendees).toEqual(sent)
  })

  // A blank ETag counts as none, and an empty `recurrence` still marks a series. Both ways of
  // writing must fail on the read, before anything is sent.
  test.each([
    [{ etag: '"2"' }, 'Google API (409): This event changed since review.'],
    [{ etag: ' ' }, 'no ETag'],
    [{ id: 'other' }, 'different event'],
    [{ recurrence: [] }, 'Recurring events'],
    [{ recurringEventId: 'series' }, 'Recurring events'],
  ])('an event that now has %j is not touched', async (now, message) => {
    const { client, writes } = clientOver(() => ({ ...event, ...now }))
    await expect(client.updateEvent('e', draft, '"1"')).rejects.toThrow(message)
    await expect(client.deleteEvent('primary', 'e', '"1"')).rejects.toThrow(message)
    expect(writes()).toEqual([])
  })

  test('only the answer to the write itself can leave the outcome unknown', async () => {
    // Reads succeed, but a write is answered with `{}`, which has no ID and can't be parsed as an
    // event. By then Google may have carried it out.
    const { client } = clientOver(({ method }) => (method === 'GET' ? event : {}))
    await expect(client.createEvent(draft)).rejects.toMatchObject({ code: 'outcome_unknown' })
    await expect(client.updateEvent('e', draft, '"1"')).rejects.toMatchObject({ code: 'outcome_unknown' })
    // Here the read before the update fails already. Nothing was written, so the error is a plain
    // refusal and not an unknown outcome.
    const down = clientOver(() => new Response(null, { status: 503 }))
    await expect(down.client.updateEvent('e', draft, '"1"')).rejects.toMatchObject({ name: 'GoogleApiError' })
  })
})
