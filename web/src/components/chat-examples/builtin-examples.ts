/*
 * Lists the ready-made example tasks as plain data, with their texts in English, Chinese and
 * Japanese. Nothing is filtered or sorted here: selectChatExamples keeps the entries that name the
 * wanted surface and category, moves those with a missing capability to the end, and orders the
 * rest by priority or by a seeded shuffle. The place of an entry in the array therefore matters
 * only when two rank equal. For instance, price-drop-alert with priority 65 stands below
 * weekly-report-reminder with 60, yet is offered before it.
 */
import type { ChatExample, ExampleSurface } from './chat-example'

/**
 * For examples that require at least one capability; the ones offered during onboarding as well
 * require none, and a new entry should keep to that split. EVERYWHERE is built from this list, so
 * a surface added here reaches the whole set of examples. The entries share these arrays instead
 * of having copies, so changing the surfaces of one entry in place would change them for the
 * others too.
 */
const AFTER_SETUP: ExampleSurface[] = ['welcome', 'gallery']
/** A bot that was just created has nothing set up: only examples that need nothing are offered then. */
const EVERYWHERE: ExampleSurface[] = [...AFTER_SETUP, 'onboarding']

/**
 * Each id must be unique and should stay stable, since it feeds the seeded shuffle and the tests
 * name several. An icon needs an entry in example-icons, or the fallback is shown. The order
 * inside requires counts, because the card names the first missing one. Some prompts end in an
 * open phrase or a blank line for the user to complete, so their trailing space or line breaks
 * belong to the text. With categories spread and a limit of 3, the gallery gets priorities 99, 98
 * and 96: the 97 is a second dev example and has to wait.
 */
export const BUILTIN_CHAT_EXAMPLES: ChatExample[] = [
{
id: "personal-blog", category: "dev", icon: "globe", priority: 99, requires: ["workspace", "browser"], surfaces: AFTER_SETUP, title: { en: "Build a personal blog", zh: "搭建个人博客", ja: "個人ブログを作る" }, prompt: { en: "Build a small personal blog in /data/blog, with a home page, an about page and three sample posts. Start it and open it in the browser so that I can see it.", zh: "在 /data/blog 里搭建一个小型个人博客，包含首页、关于页和三篇示例文章。启动后在浏览器中打开给我看。", ja: "/data/blog に、トップページ、自己紹介ページ、サンプル記事3本がある小さな個人ブログを作ってください。起動したらブラウザで開いて見せてください。" } },
{
id: "github-trending-brief", category: "automation", icon: "trending-up", priority: 98, requires: ["browser", "schedule"], surfaces: AFTER_SETUP, title: { en: "Daily trending repositories", zh: "每日热门仓库简报", ja: "注目リポジトリを毎朝" }, prompt: { en: "Every morning at 9:00, look at the day's trending repositories on GitHub in the browser. Pick the five most interesting and tell me in two sentences each what they do.", zh: "每天早上 9 点，用浏览器查看 GitHub 当天的热门仓库。挑出最有意思的五个，各用两句话告诉我它们是做什么的。", ja: "毎朝9時に、ブラウザで GitHub のその日の注目リポジトリを確認してください。特に面白い5件を選び、それぞれ何をするものか2文で教えてください。" } },
{
id: "build-open-source", category: "dev", icon: "cpu", priority: 97, requires: ["workspace"], surfaces: AFTER_SETUP, title: { en: "Compile a server from source", zh: "从源码编译服务器", ja: "サーバーをソースからビルド" }, prompt: { en: "Download the source of Redis to /data/redis. Build it once on one core and once on all cores, and compare the times. Then run its tests and tell me how they went.", zh: "把 Redis 的源码下载到 /data/redis。分别用单核和全部核心编译一次，比较耗时。然后运行它的测试并告诉我结果。", ja: "Redis のソースを /data/redis に取得してください。1コアと全コアでそれぞれビルドして時間を比べ、その後テストを実行して結果を教えてください。" } },
{
id: "local-docs-site", category: "research", icon: "book-open", priority: 96, requires: ["workspace", "browser"], surfaces: AFTER_SETUP, title: { en: "Host documentation locally", zh: "本地部署文档站", ja: "ドキュメントを手元で公開" }, prompt: { en: "Build the documentation site of Vite in /data/docs and serve it on your machine. Open it in the browser and check that its pages load.", zh: "在 /data/docs 中构建 Vite 的文档站，并在你的机器上运行。用浏览器打开，确认页面都能正常加载。", ja: "Vite のドキュメントサイトを /data/docs でビルドし、あなたのマシンで配信してください。ブラウザで開いて、ページが表示されるか確認してください。" } },
{
id: "competitor-analysis", category: "research", icon: "target", priority: 95, requires: ["browser", "workspace"], surfaces: AFTER_SETUP, title: { en: "Compare competitors", zh: "竞品对比分析", ja: "競合を比較する" }, prompt: { en: "Find the direct competitors of a product and visit their websites. Compare their features, prices and audiences in one table. The product is: ", zh: "找出一款产品的直接竞争对手，并访问它们的官网。用一张表对比功能、价格和目标用户。这款产品是：", ja: "ある製品の直接の競合を探し、各社のサイトを見てください。機能、価格、対象ユーザーを1つの表で比較してください。製品は：" } },
{
id: "morning-mail-digest", category: "automation", icon: "mail", priority: 90, requires: ["email", "schedule"], surfaces: AFTER_SETUP, title: { en: "Morning mail digest", zh: "晨间邮件摘要", ja: "朝のメールまとめ" }, prompt: { en: "Every morning at 8:00, sum up the unread mail that came in overnight. Put whatever needs an answer today at the top.", zh: "每天早上 8 点，汇总夜里收到的未读邮件。把今天需要回复的放在最前面。", ja: "毎朝8時に、夜のうちに届いた未読メールをまとめてください。今日中に返信が必要なものを先頭にしてください。" } },
{
id: "research-brief", category: "research", icon: "search", priority: 85, requires: ["web_search"], surfaces: AFTER_SETUP, title: { en: "Write a research brief", zh: "撰写调研简报", ja: "調査メモを書く" }, prompt: { en: "Research where solid-state batteries stand today. Write a one-page brief with the main findings, the open questions and your sources.", zh: "调研固态电池目前的进展。写一页简报，包含主要发现、尚未解决的问题和资料来源。", ja: "全固体電池の現状を調べてください。主な発見、未解決の点、出典を1ページにまとめてください。" } },
{
id: "remember-preference", category: "memory", icon: "brain", priority: 70, requires: ["memory"], surfaces: AFTER_SETUP, title: { en: "Remember a preference", zh: "记住我的偏好", ja: "好みを覚えてもらう" }, prompt: { en: "Remember that I don't eat meat and prefer quiet places. Keep that in mind whenever you suggest a restaurant or a recipe.", zh: "请记住我不吃肉，喜欢安静的地方。以后推荐餐厅或菜谱时请考虑这一点。", ja: "私は肉を食べず、静かな場所が好きだと覚えておいてください。今後お店やレシピを勧めるときに考慮してください。" } },
{
id: "weekly-report-reminder", category: "team", icon: "users", priority: 60, requires: ["schedule", "channel"], surfaces: AFTER_SETUP, title: { en: "Weekly report reminder", zh: "周报提醒", ja: "週報のリマインド" }, prompt: { en: "Every Friday at 16:00, remind our group chat to post their weekly reports. Two hours later, send me a list of who hasn't.", zh: "每周五下午 4 点，在群聊里提醒大家提交周报。两小时后把还没提交的人的名单发给我。", ja: "毎週金曜の16時に、グループチャットで週報の提出を呼びかけてください。2時間後に、未提出の人の一覧を送ってください。" } },
{
id: "price-drop-alert", category: "automation", icon: "trending-down", priority: 65, requires: ["browser", "schedule"], surfaces: AFTER_SETUP, title: { en: "Watch a price", zh: "降价提醒", ja: "値下がりを知らせる" }, prompt: { en: "Check the price of a product once a day, and tell me as soon as it falls below $200. Its page is: ", zh: "每天查看一次某件商品的价格，低于 1500 元时立刻告诉我。商品链接是：", ja: "商品の価格を1日1回確認し、30,000円を下回ったらすぐに知らせてください。商品ページは：" } },
{
id: "analyze-spending", category: "dev", icon: "chart-pie", priority: 55, requires: ["workspace"], surfaces: AFTER_SETUP, title: { en: "Analyze my spending", zh: "分析我的支出", ja: "支出を分析する" }, prompt: { en: "I'll upload a bank statement. Sort the month's spending into categories, draw a chart of them and point out anything unusual.", zh: "我会上传一份银行账单。请把这个月的支出分类，画成图表，并指出异常之处。", ja: "これから明細をアップロードします。今月の支出をカテゴリ別に分けてグラフにし、気になる点があれば教えてください。" } },
{
id: "meeting-notes", category: "team", icon: "messages-square", priority: 50, requires: ["channel", "memory"], surfaces: AFTER_SETUP, title: { en: "Minutes from a chat", zh: "群聊整理成纪要", ja: "チャットから議事録" }, prompt: { en: "Turn today's discussion in our group chat into minutes. List what was decided, and each action item with its owner and date.", zh: "把今天群聊里的讨论整理成会议纪要。列出已做的决定，以及每项待办的负责人和期限。", ja: "今日のグループチャットの議論を議事録にしてください。決定事項と、担当者・期限つきのタスクを挙げてください。" } },
{
id: "broken-links", category: "dev", icon: "link-2-off", priority: 45, requires: ["browser"], surfaces: AFTER_SETUP, title: { en: "Find broken links", zh: "检查失效链接", ja: "リンク切れを探す" }, prompt: { en: "Go through every page of a website and list its broken links, each with the page it stands on. The site is: ", zh: "逐页检查一个网站，列出失效的链接及其所在页面。网站是：", ja: "ウェブサイトの全ページを確認し、リンク切れとその掲載ページを一覧にしてください。サイトは：" } },
{
id: "evening-journal", category: "memory", icon: "notebook-pen", priority: 40, requires: ["schedule", "memory"], surfaces: AFTER_SETUP, title: { en: "Keep an evening journal", zh: "每晚写日记", ja: "夜の日記をつける" }, prompt: { en: "Every night at 22:00, ask me one question about my day. Keep my answers in your long-term memory.", zh: "每晚 10 点问我一个关于今天的问题。把我的回答存入你的长期记忆。", ja: "毎晩22時に、その日について質問を1つしてください。答えは長期記憶に残してください。" } },
{
id: "draft-replies", category: "automation", icon: "mail-open", priority: 35, requires: ["email"], surfaces: AFTER_SETUP, title: { en: "Draft mail replies", zh: "起草邮件回复", ja: "返信の下書きを作る" }, prompt: { en: "Read my unread mail and draft a reply to each message that needs one. Show me the drafts, and don't send anything yet.", zh: "阅读我的未读邮件，为需要回复的每一封起草回信。先给我过目，不要发送。", ja: "未読メールを読み、返信が必要なものに下書きを作ってください。送信はせず、まず見せてください。" } },
{
id: "polish-writing", category: "writing", icon: "pen-line", priority: 30, requires: [], surfaces: EVERYWHERE, title: { en: "Polish my writing", zh: "润色文字", ja: "文章を整える" }, prompt: { en: "Make this text clearer and shorter, without changing what it says or how it sounds:\n\n", zh: "在不改变意思和语气的前提下，把下面这段文字改得更清楚、更简洁：\n\n", ja: "意味と口調は変えずに、次の文章をもっと分かりやすく簡潔にしてください：\n\n" } },
{
id: "plan-my-week", category: "writing", icon: "calendar-days", priority: 25, requires: [], surfaces: EVERYWHERE, title: { en: "Plan my week", zh: "规划我的一周", ja: "1週間の計画を立てる" }, prompt: { en: "Help me plan my week. Ask what I have to get done and what is already fixed, then lay it out day by day.", zh: "帮我规划这一周。先问我有哪些事要做、哪些时间已经定了，然后按天排好。", ja: "今週の計画を手伝ってください。やるべきことと決まっている予定を聞いてから、1日ずつ組み立ててください。" } },
{
id: "explain-concept", category: "research", icon: "lightbulb", priority: 20, requires: [], surfaces: EVERYWHERE, title: { en: "Explain a concept", zh: "解释一个概念", ja: "概念を説明する" }, prompt: { en: "Explain how public-key encryption works to someone who has never heard of it. Use one example from everyday life.", zh: "向完全不了解的人解释公钥加密的原理。请举一个日常生活中的例子。", ja: "公開鍵暗号の仕組みを、初めて聞く人に向けて説明してください。身近な例を1つ使ってください。" } },
]
