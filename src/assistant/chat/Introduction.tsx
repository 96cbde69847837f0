/*
 * Greets the user with a card that explains the assistant and offers sample questions to tap. A
 * tap hands the question to onAsk as it stands in the list, while the drawn text differs from it
 * by one kind of space. While disabled is set, the samples are faded and can't be pressed.
 */
import {StyleSheet, Text} from 'react-native';
import {Card} from '#/ui/kit/Card';
import {Icon} from '#/ui/kit/Icon';
import {Pressable} from '#/ui/kit/Pressable';
import {Muted, Title} from '#/ui/kit/Text';
import {radius, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';

/**
 * Each text is also the React key of its row, so two equal questions can't stand here.
 */
const EXAMPLES = [
  'Почему такая маржа в этом месяце?',
  'Найди задвоенные материалы и работы',
  'Кто из заказчиков мне должен?',
  'Подними цены на объекте на 10 %',
];

type IntroductionProps = {disabled: boolean; onAsk: (question: string) => void};

export function Introduction({disabled, onAsk}: IntroductionProps) {
  // The question's text is drawn with a no-break space before the percent sign, so that "10 %"
  // isn't split at a line end; onAsk still gets the plain space.
  const {surface2, ink, inkMuted} = usePalette();
  return (
    <Card>
      <Title>Спросите своими словами</Title>
      <Muted>
        Ассистент видит объекты, прайс, склад, выработку и деньги на этом телефоне. Ничего не меняет
        сам - изменения предлагает, применяете вы.
      </Muted>
      {EXAMPLES.map(question => (
        <Pressable
          key={question}
          role="button"
          disabled={disabled}
          onPress={() => onAsk(question)}
          style={({pressed}) => [
            styles.example,
            {backgroundColor: surface2},
            (pressed || disabled) && styles.faded,
          ]}
        >
          <Icon name="sparkles" size={18} color={ink} />
          <Text style={[type.body, styles.question, {color: ink}]}>
            {question.replace(' %', '\u00a0%')}
          </Text>
          <Icon name="chevron-right" size={18} color={inkMuted} />
        </Pressable>
      ))}
    </Card>
  );
}

const styles = StyleSheet.create({
  example: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: TAP_MIN,
    paddingHorizontal: 12,
    paddingVertical: spacing.sm,
    borderRadius: radius.md,
  },
  question: {flex: 1},
  faded: {opacity: 0.5},
});
