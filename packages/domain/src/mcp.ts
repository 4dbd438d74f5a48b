/** Remote MCP services that need nothing but a personal key, which the user pastes. */

export interface ConnectedService {
  /**
   * The key is also the id under which `connectedServices` files the entry; this name and the
   * description are for display, so rewording them leaves the ids alone.
   */
  name: string
  description: string
  /** The MCP endpoint. */
  url: string
  /** How the key travels: as the query parameter "key", as the whole Authorization header, or after "Bearer". */
  credential: 'query' | 'authorization' | 'bearer'
  /**
   * What the service itself calls its key, so that the user can find the same word on its page:
   * "Web 服务 Key" for one, "访问令牌" for another.
   */
  keyLabel: string
  /** The page where the user gets a key. */
  link: string
  /**
   * In the order in which the user must do them. The texts say "到左边", so they hold only while the
   * field for the key stands to the left of the steps.
   */
  steps: readonly string[]
}

/**
 * `as const` keeps the literal ids, from which the type below is derived. An id added here won't
 * compile until `connectedServices` has an entry for it.
 */
export const connectedServiceIds = ['amap', 'tencent_docs', 'didi', 'luckin', 'mcdonalds'] as const

export type ConnectedServiceId = (typeof connectedServiceIds)[number]

/**
 * `credential` and the last step must agree: where it is "bearer", the prefix is added to the key,
 * so the steps tell the user to paste the token without it.
 */
export const connectedServices: Readonly<Record<ConnectedServiceId, ConnectedService>> = {
  amap: {
    name: '高德地图',
    description: '查地点、规划路线和出行攻略',
    url: 'https://mcp.amap.com/mcp',
    credential: 'query',
    keyLabel: 'Web 服务 Key',
    link: 'https://lbs.amap.com/api/mcp-server/create-project-and-key',
    steps: [
      '注册高德开放平台，完成个人认证。',
      '在「应用管理 › 我的应用」创建应用。',
      '添加 Web 服务密钥，复制 Key 到左边。',
    ],
  },
  tencent_docs: {
    name: '腾讯文档',
    description: '查找、创建和修改在线文档',
    url: 'https://docs.qq.com/openapi/mcp',
    credential: 'authorization',
    keyLabel: '个人 Token',
    link: 'https://docs.qq.com/open/document/mcp/get-token/',
    steps: [
      '用自己的 QQ 或微信登录腾讯文档开放平台。',
      '打开个人 Token 获取页面。',
      '复制 Token 到左边，不用加其他文字。',
    ],
  },
  didi: {
    name: '滴滴出行',
    description: '查路线、估车费，也能叫车',
    url: 'https://mcp.didichuxing.com/mcp-servers',
    credential: 'query',
    keyLabel: '个人 Key',
    link: 'https://mcp.didichuxing.com/',
    steps: ['用自己的滴滴账号登录服务平台。', '激活个人 Key。', '复制 Key 到左边。叫车下单前会请你批准。'],
  },
  luckin: {
    name: '瑞幸咖啡',
    description: '找附近门店、看菜单，也能下单',
    url: 'https://gwmcp.lkcoffee.com/order/user/mcp',
    credential: 'bearer',
    keyLabel: '访问令牌',
    link: 'https://open.lkcoffee.com/mcp',
    steps: [
      '用自己的瑞幸账号登录瑞幸咖啡 AI 开放平台。',
      '按页面提示拿到 MCP 服务的访问令牌。',
      '复制令牌到左边，不用加 Bearer。下单付款前会请你批准。',
    ],
  },
  mcdonalds: {
    name: '麦当劳',
    description: '查菜单和营养、找门店，也能点餐',
    url: 'https://mcp.mcd.cn',
    credential: 'bearer',
    keyLabel: 'MCP Token',
    link: 'https://open.mcd.cn/mcp',
    steps: [
      '用手机号登录麦当劳 MCP 开放平台。',
      '点右上角「控制台」，激活并申请 MCP Token。',
      '复制 Token 到左边，不用加 Bearer。下单付款前会请你批准。',
    ],
  },
}
