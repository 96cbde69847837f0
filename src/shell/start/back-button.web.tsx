import {IconButton} from '#/ui/kit/IconButton';
import {leave} from '#/ui/navigation/leave';

/** The router's button has an English name and is missing on a page opened by its address. */
export const backButton = () => (
  <IconButton icon="arrow-left" label="Назад" onPress={() => leave('/')} />
);
