import {Text} from 'react-native';
import {type, usePalette} from '#/ui/theme';

export function withFault(label: string, fault: string | null): string {
  return fault ? `${label} - ${fault}` : label;
}

/** Stands above an input, and says in red what is wrong with its text. */
export function FieldLabel({label, fault}: {label: string; fault: string | null}) {
  const palette = usePalette();
  return (
    <Text style={[type.small, {color: fault ? palette.danger : palette.textMuted}]}>
      {withFault(label, fault)}
    </Text>
  );
}
