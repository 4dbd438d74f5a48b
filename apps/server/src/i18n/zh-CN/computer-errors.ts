/** Failures and labels of the computer service, the PDF library, remote browser sessions and web search. */
export const computerErrors = {
  // Set-up of the Docker and E2B computers
  notStarted: '请先启动电脑，再用它的终端或文件。',
  imageInvalid: 'COMPUTER_IMAGE 设置得不对。',
  dockerTimeout: 'Docker 10 秒内没有响应，请检查 Docker 引擎。',
  dockerFailed: 'Docker 操作失败。请确认引擎在运行，并且电脑镜像已经在本机构建好。',
  dockerCliMissing: '启动不了 Docker 命令行。请安装 Docker 并启动它的引擎。',
  isolationInspectFailed: '没能检查电脑的隔离设置，拒绝连接。',
  isolationMismatch: '电脑的归属或隔离设置和这次部署不一致，拒绝连接。',
  workspaceInspectFailed: '没能检查电脑工作区的归属。',
  workspaceMismatch: '电脑工作区的归属或隔离设置不一致。',
  templateInvalid: 'COMPUTER_E2B_TEMPLATE 设置得不对。',
  e2bFailed: 'E2B 桌面操作失败，请检查 E2B_API_KEY 和 COMPUTER_E2B_TEMPLATE。',
  e2bUnreachable:
    '现在连不上这台电脑：可能是网络断了，也可能是它的服务商出了故障。这一步没有做成，过几分钟再试；电脑里的文件都还在。',
  workspaceNotPrepared: '没能准备好电脑的工作区。',
  sessionNotStarted: '电脑的桌面会话没有启动。',
  desktopUnavailable: '桌面会话已经结束，开着的程序都关了，没保存的内容可能丢了。启动电脑会打开新的桌面。',
  unreachable: '连不上这台电脑。',
  noCwd: '运行命令的文件夹不存在。',
  nulInCommand: '命令里有 NUL 字符，没有执行。',
  outputOverflow: '输出超过上限，命令已停止。',

  // Configuration and state of the computer service
  unconfiguredDocker: '电脑还没有配置。请开启 COMPUTER_ENABLED，并在本机构建电脑镜像。',
  unconfiguredDesktop: '电脑还没有配置。请开启 COMPUTER_ENABLED，并配置桌面电脑的服务商。',
  enableDesktop: '要在服务器上开启 E2B 桌面电脑，才能用它的桌面、终端和工作区文件。',
  enableDocker: '要在服务器上开启 Docker 电脑，才能用它的终端和工作区文件。',
  inspectFailed: '检查电脑失败，请检查电脑服务商的设置。',
  noDesktop: '这台电脑没有桌面。请设置 COMPUTER_PROVIDER=e2b-desktop。',
  badWorkspacePath: '请选择 /workspace 里的绝对路径。',

  // The lease, commands and their receipts
  busy: '电脑正忙，请等当前操作完成。',
  busyStop: '电脑正在做别的操作，请稍后再点停止。',
  busyStopAgain: '电脑已经在处理另一个停止请求。',
  operationIdTaken: '这个 operationId 已经用于另一条命令。',
  interruptedBeforeRun: '电脑命令在执行前被中断了。',
  receiptNotSaved: '没能保存电脑命令的回执。',
  interruptedUnknown: '执行被中断了，结果不确定；再运行之前先检查文件。',
  /** Or by another agent. */
  stoppedByUser: '已被停止。重复这条命令之前先检查工作区。',
  stoppedBeforeRun: '在执行前被停止了。',
  interruptedRetry: '执行被中断了；重试之前先检查工作区。',
  allStopped:
    '整台电脑已经关掉，后台的命令和开着的程序都停了，没保存的内容可能丢了，告诉用户；接着用之前先 start_computer。',
  stopUnconfirmed: '无法确认电脑已经停止，它仍然锁着；检查过电脑服务商之后再点停止。',

  // File operations
  textTooLarge: '文本文件不能超过 256 KB。',
  fileFailed: '电脑文件操作失败。',
  fileFailedDetail: '电脑文件操作失败。请检查路径、权限和文件大小；符号链接打不开。',
  invalidFileResponse: '电脑返回的文件内容格式不对。',
  pdfTooLarge: '请选择不超过 10 MB 的 PDF。',

  // Actions on the remote desktop
  keyNames: '请用 xdotool 的键名，比如 ctrl+l',
  // `size` arrives as finished text, whereas `screenshot` below puts its own together from two
  // numbers.
  screenSize: (size: string) => `屏幕大小是 ${size}`,
  // Both names go in unchanged, so they should be the ones the model uses in its call.
  needsField: (action: string, field: string) => `${action} 需要 ${field}`,
  desktopOperationIdTaken: '这个 operationId 已经用于另一个桌面动作。',
  // For a repeated `operationId`. The flag picks the closing sentence: true claims that the saved
  // picture is attached, so it must be passed only when the answer really carries one. Otherwise
  // the model is told to take a new screenshot before it decides on the next step.
  duplicateReceipt: (hasScreenshot: boolean) =>
    `这个 operationId 已经有回执，没有再发送桌面输入。${hasScreenshot ? '附上的是保存下来的截图。' : '先截一张新图，再决定下一步。'}`,
  dispatching: '桌面输入正在发送，确认之前结果不确定。重复这个动作之前先看一张新截图，不要自动重试。',
  inputUnknown: '不确定桌面输入有没有生效。',
  actionFailed: '桌面动作失败。',
  // Width comes first, as in "截图 1280x800".
  screenshot: (width: number, height: number) => `截图 ${width}x${height}`,
  // The warning is put in front with nothing between, so it has to end with its own full stop, as
  // `inputUncertain` does.
  unsavedAfterUncertain: (warning: string) => `${warning}最终的回执或截图也没能保存。`,
  unsavedAfterAction: '动作已执行，但没能保存回执或截图。重试这个动作之前先截一张图。',
  noScreenshot: '桌面还没有截图。',
  // States that the key was not pressed, so it fits only where the name was turned down before any
  // input was sent.
  unknownKey: (name: string) =>
    `没有叫「${name}」的键，它没有按下。请用 xdotool 的键名，比如 Return、Page_Down、ctrl+l。`,
  desktopTaken: '没有发送这个动作：在你之前，另一个对话或任务用过这个桌面。附上的是现在的画面，看过之后再决定下一步。',
  // Quotes the end of what was typed, since that is where the model has to go on: of 50 units it
  // shows the last 20, and a shorter text in full. With nothing typed yet it says so instead of
  // quoting an empty text. Either way it promises a picture of the present screen, which the
  // caller has to attach.
  typedPart: (typed: string) =>
    `没有输完：最前面换了窗口。${typed ? `已经输入到「${typed.slice(-20)}」` : '还什么都没有输入'}。附上的是现在的画面：先回到原来的窗口，再从那里往下输入。`,
  inputUncertain: '不确定桌面输入有没有生效，它可能已经执行了。重复这个动作之前先看一张新截图，不要自动重试。',
  screenshotFailed: '桌面截图失败。',
  noScreenshotAfterAction: '动作已执行，但没能截图。重试这个动作之前先截一张图。',
  /** Follows one of the two above. */
  diskFull: '这台电脑的磁盘满了：用命令找出什么占了地方，告诉用户，腾出空间之后才能再截图。',

  // The PDF library and the sources of its files
  fileNotFound: '找不到这个文件。',
  /** A stranger may have sent a file under the name of the user's own. */
  fileNotFoundAmong: (files: { id: string; name: string; source: string; createdAt: string }[]) => {
    // An empty library gets its own sentence; the one below would announce a list and then show
    // nothing.
    if (files.length === 0) return '文件库里还没有 PDF。'
    // Each entry begins with its own line break, so joining with nothing puts one file on each
    // line. The source and the time of storing tell files of the same name apart, and the id is
    // what the model has to pass next.
    const listed = files
      .map(({ id, name, source, createdAt }) => `\n${name}（id：${id}，来源：${source}，存入时间：${createdAt}）`)
      .join('')
    // The last line break sets the instruction apart from the final entry. It sends the model to
    // the user when names are the same, because a name alone doesn't show whose file it is.
    return `没有这个 id 的 PDF。文件库里有：${listed}\n用 id 选；有同名的，先问用户用哪一份。`
  },
  pdfLimit: 'PDF 不能超过 10 MB。',
  pdfPages: 'PDF 不能超过 500 页。',
  /** A filled form that is filled again gets no second mark. */
  filledName: (name: string) => `${name.replace(/（已填写）$/, '')}（已填写）.pdf`,
  // Keeps the name of the form it was made from, quoted as given, with its extension if it has
  // one.
  filledFrom: (name: string) => `由「${name}」填写生成`,
  // Shows the path in full, as in "电脑：/workspace/a.pdf", so files of the same name in different
  // folders stay distinct.
  fromComputer: (path: string) => `电脑：${path}`,
  // Names the session by its id, not by a title, so two sessions with the same title can't be
  // confused.
  fromBrowser: (sessionId: string) => `浏览器 · ${sessionId}`,

  // Remote browser sessions
  browserNotFound: '找不到这个浏览器会话。',
  browserUnconfigured: '浏览器服务还没有配置，请按设置指南启动它。',
  browserMismatch: '浏览器服务返回了另一个会话。',
  browserReserve: '没能为这段对话预留浏览器会话。',
  browserInputObject: '浏览器输入必须是一个 JSON 对象。',
  browserScheme: '浏览器只能打开 http 或 https 网址。',
  newBrowserSession: '新的浏览器会话',
  browserUnavailable: '浏览器服务不可用，请检查它的容器是否在运行。',
  browserFailed: '浏览器请求失败。',

  // The live console page of a browser session
  browserConsole: {
    title: '浏览器',
    heading: '浏览器',
    connecting: '正在连接…',
    refresh: '刷新浏览器画面',
    textLabel: '要在浏览器里输入的文字',
    placeholder: '输入到选中的输入框',
    send: '发送文字',
    keyboard: '浏览器键盘',
    enter: '回车 ↵',
    tab: 'Tab ⇥',
    delete: '删除 ⌫',
    up: '上滚 ↑',
    down: '下滚 ↓',
    screen: '实时浏览器画面，点击即可操作',
    footer: '点网页选中一个输入框，再在上面发送文字。你正在操作同学的浏览器。',
    expired: '访问已过期，请关掉这个页面，重新打开浏览器。',
    disconnected: '浏览器断开了，请从应用里重新打开这个会话。',
    previewFailed: '浏览器画面显示不出来。',
    live: '实时',
    offline: '已断开',
    updating: '正在更新…',
    actionFailed: '浏览器操作失败，你输入的文字还在。',
  },

  // Web search
  searchReserve: '没能预留搜索会话。',
  searchToolFailed: '搜索工具出错了。',
  unknownError: '未知原因',
}
