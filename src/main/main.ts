console.log('There is nothing to open yet.')
