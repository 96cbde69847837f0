import type {SpecialtyResult} from '#/server/formats/voice';

/** The trades of an answer that a card stands for, since no other could be unticked, and what to say of it. */
export function understoodTrades(
  {presets: picked, unmatched}: SpecialtyResult,
  presets: readonly {key: string; title: string}[],
): {keys: string[]; message: string} {
  const known = presets.filter(({key}) => picked.includes(key));
  const titles = known.map(({title}) => title.toLowerCase()).join(', ');
  const found = titles
    ? `Понял: ${titles}. Отметил ниже - проверьте и жмите «Дальше».`
    : 'Подходящего набора не нашёл - выберите ближайший или «Настрою сам».';
  const rest = unmatched
    ? ` «${unmatched}» - готового набора нет, работы добавите сами или надиктуете на следующем шаге.`
    : '';
  return {keys: picked.filter(key => known.some(own => own.key === key)), message: found + rest};
}
