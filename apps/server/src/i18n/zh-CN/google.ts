/** What the user and the model are told while no Google account is connected. */
export const google = {
  disconnected:
    '还没有连接 Google 账号（Google is disconnected），邮件和日历暂时不能用。可以在「连接」页连接 Google 后再试。',
  disconnectedForModel:
    'Google 账号还没有连接（Google is disconnected），读不了邮件和日历。请告诉用户：可以在「连接」页连接 Google 后再试。',
}
