# Types $text. For a character that isn't on the keyboard, xdotool borrows a key for a few milliseconds. Programs learn
# of that too late, and lose the character or take it for another. So each gets one of the free keys (some 18) before
# its piece of the text is typed, and programs get time to learn that, and to read the piece.

text=${text//$'\r\n'/$'\n'}
if [[ $text = *[![:ascii:]]* ]]; then
  if ! command -v xmodmap >/dev/null; then
    printf %s "$text" | xclip -selection clipboard >/dev/null 2>&1
    exec xdotool key ctrl+v
  fi
  # Also those that an earlier run still had when it was killed.
  free=($(xmodmap -pke | awk 'NF == 3 || $4 ~ /^U[0-9A-F]+$/ && $4 == $5 { print $2 }'))
  # After a stop nothing may go on typing, nor lend keys that have just been freed.
  trap 'trap "" TERM; pkill -P $$ && sleep 0.2; printf "keycode %d =\n" "${free[@]}" | xmodmap -' EXIT
fi

declare -A lent
piece=

send() {
  if [ ${#lent[@]} = 0 ]; then
    xdotool type -- "$piece"
  else
    for char in "${!lent[@]}"; do
      printf 'keycode %d = U%04X U%04X\n' "${lent[$char]}" "'$char" "'$char"
    done | xmodmap -
    sleep 0.4
    xdotool type --delay 30 -- "$piece"
    sleep 0.4
  fi
  piece=
  lent=()
}

for ((at = 0; at < ${#text}; at++)); do
  char=${text:at:1}
  if [ "$char" = $'\n' ]; then
    send
    xdotool key Return
    continue
  fi
  if [[ $char != [[:ascii:]] && ! ${lent[$char]} ]]; then
    [ ${#lent[@]} -lt ${#free[@]} ] || send
    lent[$char]=${free[${#lent[@]}]}
  fi
  piece+=$char
done
send
