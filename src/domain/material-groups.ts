/** The groups of the warehouse list, in display order. */
export const MATERIAL_GROUPS = [
  {key: 'cable', label: 'Кабель и провод'},
  {key: 'conduit', label: 'Трубы, гофра, короба, лотки'},
  {key: 'fasteners', label: 'Крепёж и расходники'},
  {key: 'electrical', label: 'Электроустановка'},
  {key: 'lowcurrent', label: 'Слаботочка и безопасность'},
  {key: 'plumbing', label: 'Сантехника'},
  {key: 'hvac', label: 'Климат и вентиляция'},
  {key: 'finishing', label: 'Отделка и смеси'},
  {key: 'other', label: 'Прочее'},
] as const;

/**
 * Derived from the list above, so a rule with a key that the list lacks doesn't compile: a new
 * group needs its entry there first.
 */
export type MaterialGroupKey = (typeof MATERIAL_GROUPS)[number]['key'];

/** For the van: a can of solvent is material. */
export const isFuel = (name: string): boolean =>
  /(?<!\p{L})(?:аи[- ]?\d{2,3}|дизтопливо|дизельное топливо)(?!\p{L})|^бензин$/iu.test(name.trim());

/**
 * Spelled with «е» throughout, because isTool turns «ё» into «е» before it tests. A word added
 * here with «ё» would never match.
 */
const TOOLS = [
  ...['перфоратор', 'плиткорез', 'штроборез', 'шуруповерт', 'дрель', 'болгарка', 'лобзик'],
  ...['ножницы', 'труборез', 'паяльник', 'клещи'],
];
/**
 * No letter may follow, so an inflected form such as «дрели» doesn't count. Letters may stand
 * before, so «электродрель» does. The lookbehind drops what is put on a tool: «насадка на
 * шуруповерт».
 */
const TOOL = new RegExp(`(?<!на )(?:${TOOLS.join('|')})(?!\\p{L})`, 'iu');

/** «Дрель», but no «Патрон для дрели»: it serves every object, and no customer pays for it. */
export const isTool = (name: string): boolean => TOOL.test(name.replaceAll('ё', 'е'));

/**
 * The pattern has to expect what normalizeMaterialName returns: lower case, no «ё», one blank
 * between words and one at each end.
 */
type Rule = readonly [MaterialGroupKey, RegExp];

/**
 * Phrases separated by commas: «гофр…» is any word that begins so, «кран» only that word,
 * and a slash separates the choices for one word.
 */
function phrases(list: string, where: 'anywhere' | 'at the start' = 'anywhere'): RegExp {
  // The open ending stops at a blank, so «гофр…» can't run on into the next word.
  const choice = (text: string) => text.replace('…', '[^ ]*');
  const word = (text: string) => `(?:${text.split('/').map(choice).join('|')})`;
  // Any white space parts two words, so a phrase may wrap to the next line of its list.
  const phrase = (text: string) => text.split(/\s+/).map(word).join(' ');
  const all = list.trim().split(/,\s+/).map(phrase).join('|');
  // The blanks around the choice make it match whole words: «кран» finds « кран шаровой » but not
  // « кранец ». The anchored form works because a normalised name begins with a blank.
  return new RegExp(`${where === 'anywhere' ? '' : '^'} (?:${all}) `);
}

/** Tested on the whole name, before any single word counts. */
const PHRASE_RULES: readonly Rule[] = [
  [
    'conduit',
    phrases(`
      кабель канал…, кабельн… канал…/лот…/короб…/трасс…, мини канал…, плинтус… кабельн…,
      кабельн… плинтус…, металлорукав…, гофр…`),
  ],
  [
    'lowcurrent',
    phrases(`
      розетк… rj…/tv…/тв…/телефон…/компьютерн…/интернет…, rj45…, rj11…, rj12…,
      rj 45…/11…/12…, keystone…, органайзер…`),
  ],
  ['hvac', / теплоизоляц.*медн/],
  ['hvac', phrases('медн… труб…, труб… медн…, наружн… блок…, дренажн…')],
  [
    'plumbing',
    phrases(`
      фум, лент… фум…, герметик… сантех…, сантехническ…, канализац…, ппр, ppr,
      полипропилен…, теплоизоляц…`),
  ],
  [
    'finishing',
    phrases(`
      стяжк… пол…, клей… плит…, плиточн… клей…, лент… малярн…, малярн… лент…,
      профил… пп/пн/cd/ud/cw/uw`),
  ],
  ['electrical', phrases('светодиодн… лент…, led лент…, лент… светодиод…/led…, блок… розеток…')],
];

/**
 * The first rule that matches wins, so the order decides names that fit several. A name that
 * begins with a cable word is cable at once; a cable word further on counts only in the last rule,
 * which leaves «Муфта кабельная» to the conduits. «Светильник IP 65» goes to low current because
 * `ip` is tried before «светильник…».
 */
const WORD_RULES: readonly Rule[] = [
  [
    'cable',
    phrases(
      `
      кабель, кабели, кабеля, сип, кг, провод…, витая…, самонесущ…, ввг…, nym…, пвс…, швпп…,
      шввп…, ппв…, апв…, пугв…, пугнп…, кпсн…, кспв…, кпсв…, utp…, ftp…, sftp…, ргрпнг…,
      кгтп…, кгн…, шнур… питан…/пвс…/шввп…`,
      'at the start',
    ),
  ],
  [
    'hvac',
    phrases(`
      фреон…, хладагент…, r32, r410, r410a, r407c, r22, r134, r134a,
      r 32/410/410a/407c/22/134/134a, кондиционер…, сплит…, воздуховод…, вентилятор…,
      вентиляц…, решетк… вент…/приточ…/вытяж…, вент… решетк…, диффузор…, анемостат…,
      фанкойл…, конденсатн…`),
  ],
  [
    'plumbing',
    phrases(`
      смесител…, сифон…, унитаз…, раковин…, ванн…, душ…, инсталляц…, кран, краны…,
      кран… шаров…, шаров… кран…, фитинг…, металлопласт…, pex, сшит… полиэтилен…, коллектор…,
      радиатор…, полотенцесуш…, водонагрев…, бойлер…, счетчик… вод…, вод… счетчик…,
      обратн… клапан…, редуктор… давлен…, подводк…, трап, гидроаккумулятор…, насос…,
      фильтр… вод…/магистр…/грубой…, сгон…, ниппел…, тройник…, американк…,
      заглушк… ппр…/канал…`),
  ],
  [
    'lowcurrent',
    phrases(`
      патч…, patch…, коммутатор…, switch…, роутер…, маршрутизатор…, камер…, видеокамер…,
      видеорегистратор…, регистратор…, nvr…, dvr…, hdd…, жестк… диск…, извещател…, датчик…,
      дымов…, оповещател…, сирен…, табло…, ппк, прибор… приемн…, считывател…, контроллер…,
      замок…, замк…, доводчик…, кнопк… выход…/вызов…, домофон…, вызывн… панел…, турникет…,
      шкаф… 19…/телеком…/серверн…/коммутац…, стойк… 19…/серверн…/телеком…, кросс…,
      оптическ…, оптоволок…, sfp…, медиаконвертер…, poe…, инжектор…, точк… доступ…, wifi…,
      wi fi…, аккумулятор…, акб, блок… питан…, бирп…, рип, ибп…, мультиплексор…, антенн…,
      коаксиал…, rg6…, rg 6…, ip, бп`),
  ],
  [
    'electrical',
    phrases(`
      розетк…, выключател…, переключател…, подрозетник…,
      коробк… распа…/установ…/монтаж…/ответв…, распаечн…, распаячн…, автомат…, дифавтомат…,
      диф, узо, узип…, реле, реле… напряж…/времен…, контактор…, щит…, щрн…, щрв…,
      бокс… щрн…/щрв…/навесн…/встраив…/пластик…/модульн…, дин рейк…, din…, клемм…, wago…,
      ваго, гильз…, наконечник…, светильник…, лампа…, лампы…, прожектор…, патрон…, вилк…,
      удлинител…, счетчик… электр…, электросчетчик…, трансформатор…, стабилизатор…,
      шин… нулев…/pe/n/заземл…, нулев… шин…, заземлен…, молниезащит…, рубильник…,
      предохранител…, ограничител… напряж…`),
  ],
  [
    'fasteners',
    phrases(`
      дюбел…, саморез…, шуруп…, винт…, болт…, гайк…, шайб…, анкер…, хомут…, стяжк…, изолент…,
      изоляционн… лент…, скоб…, клипс…, крепеж…, крепл…, перфолент…, шпильк…, гвозд…,
      заклепк…, скотч…, термоусад…, кембрик…, маркиров…, бирк…, кронштейн…, подвес…,
      держател…, сверл…, диск… отрез…/алмаз…/пильн…, отрезн… диск…, бур, буры…, коронк…, бит,
      биты…, перчатк…, пен… монтаж…, монтажн… пен…, герметик…, силикон…, ветош…,
      растворител…, смазк…, уайт…, лента…, ленты…, тросик…, трос, протяжк…, зонд…, салфетк…,
      мешк…, пакет…, перфорир… лента…/профил…`),
  ],
  [
    'finishing',
    phrases(`
      шпаклев…, шпатлев…, штукатур…, краск…, эмал…, грунт…, затирк…, гкл…, гипсокартон…,
      гвл…, плинтус…, ламинат…, линолеум…, плитк…, керамогранит…, обои…, обоев…, алебастр…,
      гипс…, цемент…, пескобетон…, смес…, наливн… пол…, ровнител…, обойн…, малярн…, валик…,
      кист…, шпател…, сетк… малярн…/серпян…/штукатур…/армир…, серпянк…,
      уголок… перфор…/малярн…/штукатур…, лак, лаки…, морилк…, пропитк…, антисептик…,
      утеплител…, минват…, минерал… ват…, пенопласт…, пеноплекс…, экструд…, osb…, осп,
      фанер…, дсп…, мдф…, доск…, брус…, песок…, щебен…, кирпич…, газобетон…, пеноблок…,
      гидроизол…, пароизол…, мембран…, наличник…, порог…, подоконник…, откос…, двер…,
      профил…, клей…`),
  ],
  ['conduit', / короб(?!к)/],
  [
    'conduit',
    phrases(`
      труб…, муфт…, лоток…, лотк…, кабелевод…, швеллер… перфор…/монтаж…,
      гильз… проход…/труб…`),
  ],
  [
    'cable',
    phrases(`
      кабел…, провод…, ввг…, nym…, пвс…, шввп…, швпп…, utp…, ftp…, витая пара…, кпсн…, кспв…`),
  ],
];

/** Used by weight or volume, in whatever sacks and cans they are sold. */
const MIXES = phrases(`
  краска, краски, эмаль, лак, грунт…, шпаклев…, шпатлев…, шпатл, штукат, штукатурк…, затирк…, клей,
  гипс, алебастр, цемент, пескобетон, смесь, ровнитель, наливн… пол`);

/**
 * Finds whole words only, thanks to the blanks of a normalised name: the «к» of «кабель» is no
 * preposition.
 */
const PREPOSITION = / (?:для|под|на|к|с|в) /;

/**
 * Takes any string: a key that is not in the list gets the label of `other` instead of an error.
 */
export function materialGroupLabel(key: string): string {
  return MATERIAL_GROUPS.find(group => group.key === key)?.label ?? 'Прочее';
}

/** Words of letters and digits, each with a blank on both sides. */
export function normalizeMaterialName(name: string): string {
  // Lower case comes first, so that «Ё» is caught as well. Then «ё» has to go before the filter:
  // it lies outside а-я, and «счётчик» would fall into two words.
  const words = name
    .toLowerCase()
    .replaceAll('ё', 'е')
    .replace(/[^a-zа-я0-9]+/g, ' ')
    .trim();
  // An empty name, or one of signs alone, becomes two blanks, which no rule matches.
  return ` ${words} `;
}

/** «Дюбель-хомут для круглого кабеля» is a fastener: what it is comes before what it is for. */
function headOf(whole: string): string {
  const preposition = whole.search(PREPOSITION);
  // The blank before the preposition is kept, since the patterns want one after the last word: «
  // дюбель хомут для круглого кабеля » gives « дюбель хомут ». At index 0 nothing would be left,
  // so « для кабеля » stays whole, as does a name without a preposition, where the search gives
  // -1.
  return preposition > 0 ? whole.slice(0, preposition + 1) : whole;
}

/** Paint, but no bucket for paint. */
export const isMix = (name: string): boolean => MIXES.test(headOf(normalizeMaterialName(name)));

/**
 * Phrases see the whole name, then single words see the head: «Вилка на шнур питания» is judged by
 * « вилка » and is electrical, not cable. The last pass serves heads that no rule knows: « коробка
 * » matches nothing, so «Коробка для кабеля» is found by its cable.
 */
export function materialGroup(name: string): MaterialGroupKey {
  const whole = normalizeMaterialName(name);
  return (
    firstMatch(PHRASE_RULES, whole) ??
    firstMatch(WORD_RULES, headOf(whole)) ??
    firstMatch(WORD_RULES, whole) ??
    'other'
  );
}

function firstMatch(rules: readonly Rule[], name: string): MaterialGroupKey | undefined {
  // The patterns have no `g` flag, so `test` keeps no position between calls and the shared rules
  // can be used again and again.
  return rules.find(([, pattern]) => pattern.test(name))?.[0];
}

export function groupMaterials<Item>(
  items: readonly Item[],
  nameOf: (item: Item) => string,
): {key: MaterialGroupKey; label: string; items: Item[]}[] {
  // Copies with arrays of their own: each call starts empty, and the shared list is not touched.
  const groups = MATERIAL_GROUPS.map(group => ({...group, items: [] as Item[]}));
  for (const item of items) {
    const key = materialGroup(nameOf(item));
    // The group is always found, as materialGroup returns only keys of the list; `?.` is there for
    // the compiler.
    groups.find(group => group.key === key)?.items.push(item);
  }
  // Filtering keeps the display order. An empty list of items gives an empty result.
  return groups.filter(group => group.items.length > 0);
}
