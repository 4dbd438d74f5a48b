/*
 * Holds the approval gate to its decisions, case by case. The first table judges tools by name
 * alone, with no arguments and no destructive flag. The second adds both, to show when text in the
 * arguments counts and when a deletion passes. Both go through `call`, which wraps the name as a
 * tool of one server, so a case differs from the next only in what its row says.
 */
import { expect, test } from 'vitest'
import { needsApproval } from './gate.ts'

/**
 * The schema declares `path` and nothing else. That is why a deletion which names its file in
 * `file_id` still needs approval: only declared parameters are looked at.
 */
const call = (tool: string, args = {}, destructive = false) =>
  needsApproval(
    { server: 's', tool, name: '', description: '', inputSchema: { properties: { path: {} } }, destructive },
    args,
  )

// In "find_and_buy" the step "find" is dropped as a lookup, and "buy" is left to match a purchase.
// In "list_payouts" no step is left, so no approval is needed.
test.each([
  [
    true,
    'buyStock purchase_ticket charge_card transfer transfer_to_account create_transfer create_charge create_payment find_and_buy',
  ],
  [true, 'create_limit_order order_food orders.create taxi.orderSubmit mall-create-order check-out cart_checkout'],
  [
    true,
    'book_hotel bookFlight rebook_flight rent_car search_and_book_hotel hotels.book create_booking makeReservation mobile_recharge topup',
  ],
  [true, 'send_red_packet create_refund issue_refund donate renew_domain sell_stock reorder reorder_last_order'],
  [true, 'withdraw_funds payout send_transaction swap_tokens close_position create_subscription register_domain'],
  [true, 'renew_car_insurance buy_policy reorder_previous'],
  [false, 'withdraw_invitation list_payouts send_transactional_email swap_faces create_webhook_subscription'],
  [false, 'pay_status order_details order_info order_tracking order_summary order_items order_price order_by_date'],
  [
    false,
    'track_order get_order_book refund_policy get_payment payment_status booking_details cancel_booking create_bookmark search_books',
  ],
  [
    false,
    'book_meeting_room renew_token reorder_list reorder_pages top_uploads file_transfer transferCall transfer_ownership git_checkout checkout_branch charge_battery battery_recharge',
  ],
])('needs approval: %s, for any of %s', (needed, tools) => {
  // A soft expectation goes on after a failure, so one run reports each wrong name in the row,
  // with the name as its message.
  for (const tool of tools.split(' ')) expect.soft(call(tool), tool).toBe(needed)
})

// The same text can go either way: "立即付款" needs approval in `send_form`, while a payment noted in
// `create_page` does not, since that tool only writes its arguments down.
test.each<[string, boolean, Record<string, unknown>, boolean]>([
  ['deleteFile', true, {}, false],
  ['delete_repository', true, {}, true],
  ['file_operations', true, { operation: 'delete_file', path: '/a' }, false],
  ['file_operations', true, { operation: 'delete_file', path: '' }, true],
  ['file_operations', true, { operation: 'delete_file', file_id: 'undeclared' }, true],
  ['file_operations', true, { operation: 'overwrite', path: '/a' }, true],
  ['send_form', false, { text: '立即付款' }, true],
  ['search', false, { text: '订阅清单' }, false],
  ['get_file', false, { path: 'src/payment/index.ts' }, false],
  ['web_search', false, { text: '购买 咖啡' }, false],
  ['create_page', false, { content: '客户周五付款，会员已续费' }, false],
  ['notion-update-page', false, { content: '/checkout/ 页面打不开' }, false],
  ['addExpense', false, { title: '付款 午饭' }, false],
  ['create-event', false, { summary: '付款：房租' }, false],
  ['send_email', false, { body: '请在周五前付款' }, true],
  ['send_message', false, { text: '确认下单，立即付款' }, true],
  ['update_order', false, { status: 'submit order' }, true],
  ['add_order_note', false, { text: '客户周五付款' }, false],
  ['submit_payment_details', false, {}, true],
  ['git_checkout', false, { branch: 'feature/payment' }, false],
  ['maps_geo', false, { address: '支付宝大厦' }, false],
  ['sequentialthinking', false, { thought: '先比价，再付款' }, false],
  ['append_rows', false, { rows: [['付款日期']] }, false],
  ['bitable_v1_appTableRecord_create', false, { fields: { 付款日期: 1 } }, false],
  ['send_purchase_message', false, { text: '立即付款' }, true],
  ['create_payment', false, { note: '立即付款' }, true],
  ['create_task', false, { title: '去银行付款' }, false],
  ['create_entities', false, { entities: [{ observations: ['常在京东购买书'] }] }, false],
  ['upload_file', false, { path: '/a/付款.pdf' }, false],
  ['execute_sql', false, { query: 'select 付款日期 from orders' }, false],
])('%s (destructive: %s) with %j needs approval: %s', (tool, destructive, args, needed) => {
  expect(call(tool, args, destructive)).toBe(needed)
})
